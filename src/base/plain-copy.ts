/** Returns a copy that holds no proxies of Vue, which the database refuses, and no undefined fields. */
export const plainCopy = <Value extends object>(value: Value): Value =>
  JSON.parse(JSON.stringify(value)) as Value
