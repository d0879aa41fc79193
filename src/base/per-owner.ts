/** Returns a function that gives each owner a value of its own, created on first use. */
export function perOwner<Owner extends object, Value extends object>(
  create: (owner: Owner) => Value,
): (owner: Owner) => Value {
  const values = new WeakMap<Owner, Value>()
  return (owner) => {
    const value = values.get(owner) ?? create(owner)
    values.set(owner, value)
    return value
  }
}
