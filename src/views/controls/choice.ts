/** One option of a `ChoiceGroup`. */
export interface Choice<Value> {
  value: Value
  label: string
  description?: string
  /** Shows a warning icon before the description. */
  isRisky?: boolean
  testId?: string
}
