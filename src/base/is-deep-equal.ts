/** Deep equality for plain objects, arrays and dates. */
export function isDeepEqual(a: unknown, b: unknown): boolean {
  // Makes NaN equal to itself, but keeps 0 and -0 apart.
  if (Object.is(a, b)) return true
  if (!(a instanceof Object && b instanceof Object)) return false
  // Dates have no enumerable keys to compare, so their times are compared.
  if (a instanceof Date || b instanceof Date) return Number(a) === Number(b)
  const names = Object.keys(a)
  return (
    names.length === Object.keys(b).length &&
    names.every((name) => isDeepEqual(Reflect.get(a, name), Reflect.get(b, name)))
  )
}
