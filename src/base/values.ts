export const isNonEmptyString = (value: unknown): value is string =>
  typeof value === 'string' && value !== ''

// These return undefined for a value of another kind.

export const asString = (value: unknown): string | undefined =>
  typeof value === 'string' ? value : undefined
export const asNonEmptyString = (value: unknown): string | undefined =>
  isNonEmptyString(value) ? value : undefined
export const asFiniteNumber = (value: unknown): number | undefined =>
  typeof value === 'number' && Number.isFinite(value) ? value : undefined

/** Returns a shallow copy without the fields that are null or undefined. */
export const omitNullish = <Source extends object>(
  record: Source,
): { [Name in keyof Source]?: NonNullable<Source[Name]> } =>
  Object.fromEntries(
    Object.entries(record).filter(([, value]) => value !== undefined && value !== null),
  ) as { [Name in keyof Source]?: NonNullable<Source[Name]> } // fromEntries loses the key types

/** The end of an id, which is enough to tell it from others in a log message. */
export const shortId = (id: string): string => id.slice(-12)

/** Compares by UTF-16 code units, so that the order is the same on every device. */
export const compareStrings = (a: string, b: string): number => (a < b ? -1 : Number(a > b))

/** Returns the fields of `edited` whose values are not the same as in `before`. */
export const changedFields = <Fields extends object>(
  before: Fields,
  edited: Fields,
): Partial<Fields> =>
  Object.fromEntries(
    Object.entries(edited).filter(([field, value]) => value !== Reflect.get(before, field)),
  ) as Partial<Fields>
