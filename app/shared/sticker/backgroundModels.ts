/** The model that takes the background off a picture when the settings name none. */
export const LIGHTEST_MODEL = 'u2netp';
