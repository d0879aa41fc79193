import { asFiniteNumber, asNonEmptyString } from '@/base/values'
import { fieldsOf, isRecord } from '@/protocol/encoding'

// The node is another program, and may be older or newer than the page. These functions turn
// whatever it sends into values that the screens can use. None of them throws.

export type NodeRecord = Record<string, unknown>

export const textOf = (value: unknown): string =>
  typeof value === 'string' || typeof value === 'number' ? String(value) : ''
export const numberOf = (value: unknown): number => asFiniteNumber(value) ?? 0
export const textsOf = (value: unknown): string[] => (Array.isArray(value) ? value.map(textOf) : [])
export const numbersOf = (value: unknown): number[] =>
  Array.isArray(value) ? value.map(numberOf) : []

// The rest return undefined for a member that is missing or has another type.

export const positiveNumber = (value: unknown): number | undefined =>
  numberOf(value) > 0 ? numberOf(value) : undefined
export const givenFlag = (value: unknown): boolean | undefined =>
  typeof value === 'boolean' ? value : undefined
export const ifTrue = (value: unknown): true | undefined => (value === true ? true : undefined)
export const givenRecord = (value: unknown): NodeRecord | undefined =>
  isRecord(value) ? value : undefined

/** Returns the value if it is one of the choices. */
export const oneOf = <Choice extends string>(
  choices: readonly Choice[],
  value: unknown,
): Choice | undefined => choices.find((choice) => choice === value)

/** Returns undefined if no field is left. */
export function filled<Value extends object>(value: Value): Value | undefined {
  return Object.keys(value).length ? value : undefined
}

export const personOf = (value: unknown): { id: string; name: string } => {
  const { id, name } = fieldsOf(value)
  return { id: textOf(id), name: textOf(name) }
}

/** Reads a time in microseconds. One beyond the calendar becomes the epoch. */
export const nodeMicrosDate = (micros: unknown): Date =>
  validDate(new Date(Math.floor(numberOf(micros) / 1000)))

/** Reads an ISO date. Anything else becomes the epoch. */
export const nodeTextDate = (text: unknown): Date =>
  validDate(new Date(asNonEmptyString(text) ?? 0))

export const givenTextDate = (text: unknown): Date | undefined =>
  asNonEmptyString(text) ? nodeTextDate(text) : undefined

const validDate = (date: Date): Date => (Number.isNaN(date.getTime()) ? new Date(0) : date)
