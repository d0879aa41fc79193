import { computed, ref, shallowRef } from 'vue'
import { translate } from '@/locales'
import { randomText } from '@/protocol/encoding'
import type { ConfirmDialogOptions, DialogInput } from './dialog-queue'

/** The letters and digits that cannot be mistaken for each other. */
const PASSWORD_ALPHABET = 'ABCDEFGHJKLMNPQRSTUVWXYZabcdefghijkmnopqrstuvwxyz23456789'
const PASSWORD_LENGTH = 16

/** Holds and validates the values of a dialog's inputs and checkboxes. */
export function useDialogFields() {
  const question = shallowRef<Partial<ConfirmDialogOptions>>({})
  const values = ref<Record<string, string>>({})
  const revealed = ref<Record<string, boolean>>({})
  const checked = ref<Record<string, boolean>>({})

  /** Resets all fields for a new question, discarding what was typed or revealed. */
  function begin(next: Partial<ConfirmDialogOptions>): void {
    const { inputs = [], checkboxes = [] } = next
    question.value = next
    values.value = Object.fromEntries(inputs.map(({ name, value = '' }) => [name, value]))
    revealed.value = {}
    checked.value = Object.fromEntries(checkboxes.map((box) => [box.name, box.checked ?? false]))
  }

  function filledIn(): Record<string, unknown> {
    const boxes = (question.value.checkboxes ?? []).filter(({ name }) => checked.value[name])
    return {
      ...values.value,
      ...Object.fromEntries(boxes.map(({ name, value }) => [name, value ?? true])),
    }
  }

  /** Puts a random password into an input and those that repeat it, and reveals the password. */
  function generatePassword({ name, generate }: DialogInput): void {
    const password = randomText(PASSWORD_ALPHABET, generate?.length ?? PASSWORD_LENGTH)
    for (const input of question.value.inputs ?? [])
      if (input.name === name || input.confirmsField === name) values.value[input.name] = password
    revealed.value[name] = true
  }

  const valueOf = (name: string) => values.value[name] ?? ''

  /** A password that is revealed does not have to be typed a second time. */
  const isSpared = ({ confirmsField }: DialogInput) =>
    confirmsField !== undefined && revealed.value[confirmsField] === true

  const missing = ({ name, minLength = 0 }: DialogInput) => minLength - valueOf(name).length

  const differs = ({ name, confirmsField }: DialogInput) =>
    confirmsField !== undefined && valueOf(name) !== valueOf(confirmsField)

  const isComplete = computed(() =>
    (question.value.inputs ?? []).every((input) => {
      if (isSpared(input)) return true
      const isLeftOut = input.attributes?.required && !valueOf(input.name)
      return !isLeftOut && missing(input) <= 0 && !differs(input)
    }),
  )

  /** Returns the validation message shown below a field, or an empty string. */
  function problemOf(input: DialogInput): string {
    if (isSpared(input)) return ''
    if (!valueOf(input.name)) return isAwaited(input) ? (input.awaitedMessage ?? '') : ''
    const left = missing(input)
    if (left > 0) {
      const { minLength: min, minLengthMessage } = input
      if (!minLengthMessage) return translate('profile.backup.password_min_live', { min, left })
      return minLengthMessage.replaceAll('{min}', String(min)).replaceAll('{left}', String(left))
    }
    if (differs(input) && valueOf(input.confirmsField ?? ''))
      return input.mismatchMessage ?? translate('profile.backup.password_mismatch')
    return ''
  }

  /**
   * Whether an empty field needs a hint: it must be filled in, and the user has started on another
   * one.
   */
  function isAwaited({ name, confirmsField, attributes }: DialogInput): boolean {
    if (confirmsField !== undefined) return valueOf(confirmsField) !== ''
    const others = (question.value.inputs ?? []).filter((input) => input.name !== name)
    return attributes?.required === true && others.some((input) => valueOf(input.name))
  }

  return {
    begin,
    filledIn,
    generatePassword,
    values,
    revealed,
    checked,
    isSpared,
    isComplete,
    problemOf,
  }
}
