/** The value when it is one of the known ones, else the other. */
export function oneOf<const Value extends string>(
  known: readonly Value[],
  value: unknown,
  otherwise: NoInfer<Value>,
): Value {
  return known.find((one) => one === value) ?? otherwise;
}
