export const isNonEmptyString = (value: unknown): value is string =>
  typeof value === 'string' && value !== ''

/** Returns a shallow copy without the fields that are null or undefined. */
export const omitNullish = <Source extends object>(
  record: Source,
): { [Name in keyof Source]?: NonNullable<Source[Name]> } =>
  Object.fromEntries(
    Object.entries(record).filter(([, value]) => value !== undefined && value !== null),
  ) as { [Name in keyof Source]?: NonNullable<Source[Name]> } // fromEntries loses the key types

/** Compares by UTF-16 code units, so that the order is the same on every device. */
export const compareStrings = (a: string, b: string): number => (a < b ? -1 : Number(a > b))
