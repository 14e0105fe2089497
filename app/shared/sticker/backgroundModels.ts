/** The model that takes the background off a picture when the settings name none. */
export const LIGHTEST_MODEL = 'u2netp';

/** How many pictures the engine gets at once: a heavy model needs its memory back now and then. */
export function picturesAtOnce(model: string): number {
  return model === LIGHTEST_MODEL ? 30 : 10;
}
