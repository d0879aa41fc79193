/**
 * The longest pause between the two halves of a double press. A list whose rows disappear when they are
 * pressed ignores another press for this long: it would act on the row that has moved up.
 */
export const DOUBLE_PRESS_MS = 400
