/*
 * Checks how the fields of a dialog question are validated, collected, reset and filled with a
 * random password, without rendering anything. The tests share three inputs: a required password,
 * a field that must repeat it, and an optional hint. Each test calls begin first, because that
 * creates the value entries, and then writes to the refs directly, as typing would.
 */
import { expect, it } from 'vitest'
import { useDialogFields } from './use-dialog-fields'
import type { DialogInput } from './dialog-queue'

const password: DialogInput = {
  name: 'password',
  type: 'password',
  minLength: 8,
  minLengthMessage: '{left} of {min} missing',
  attributes: { required: true },
  awaitedMessage: 'choose one',
}
const repeat: DialogInput = {
  name: 'repeat',
  type: 'password',
  confirmsField: 'password',
  awaitedMessage: 'once more',
  mismatchMessage: 'they differ',
  attributes: { required: true },
}
const hint: DialogInput = { name: 'hint', type: 'text' }

// Problems are listed in the order password, repeat, hint. An untouched form is incomplete yet
// shows no message, since a hint appears only once another field has text. For '12345', 8 - 5
// leaves 3 missing.
it.each([
  { typed: {}, problems: ['', '', ''], isComplete: false },
  { typed: { hint: 'dog' }, problems: ['choose one', '', ''], isComplete: false },
  {
    typed: { password: '12345' },
    problems: ['3 of 8 missing', 'once more', ''],
    isComplete: false,
  },
  {
    typed: { password: '12345678', repeat: '1234' },
    problems: ['', 'they differ', ''],
    isComplete: false,
  },
  { typed: { password: '12345678', repeat: '12345678' }, problems: ['', '', ''], isComplete: true },
  { typed: { password: '12345678' }, reveal: true, problems: ['', '', ''], isComplete: true },
])(
  'reports validation messages and completeness for the input $typed',
  ({ typed, reveal, problems, isComplete }) => {
    const fields = useDialogFields()
    fields.begin({ inputs: [password, repeat, hint] })
    Object.assign(fields.values.value, typed)
    if (reveal) fields.revealed.value.password = true
    expect([password, repeat, hint].map(fields.problemOf)).toEqual(problems)
    expect(fields.isComplete.value).toBe(isComplete)
    // Only the last row reveals the password, which exempts the empty repeat field from
    // validation.
    expect(fields.isSpared(repeat)).toBe(reveal ?? false)
  },
)

it('resets values, revealed passwords and checkboxes for each new question', () => {
  const fields = useDialogFields()
  fields.begin({ inputs: [password], checkboxes: [{ name: 'all', label: 'All' }] })
  fields.values.value.password = 'secret'
  fields.revealed.value.password = true
  fields.checked.value.all = true
  expect(fields.filledIn()).toEqual({ password: 'secret', all: true })

  fields.begin({
    inputs: [password, { ...hint, value: 'dog' }],
    checkboxes: [
      { name: 'all', label: 'All' },
      { name: 'files', label: 'Files', checked: true, value: 'yes' },
    ],
  })
  // The unticked box is left out rather than reported as false, and a ticked one yields its own
  // value, or true if it has none.
  expect(fields.filledIn()).toEqual({ password: '', hint: 'dog', files: 'yes' })
  expect(fields.revealed.value).toEqual({})
})

it('generates a revealed password of unambiguous characters, and fills its repeat field', () => {
  const fields = useDialogFields()
  fields.begin({ inputs: [password, repeat, hint] })
  fields.generatePassword(password)

  const generated = fields.values.value.password
  expect(generated).toMatch(/^[A-HJ-NP-Za-km-z2-9]{16}$/)
  // The hint stays empty because it neither is nor confirms the password.
  expect(fields.values.value).toEqual({ password: generated, repeat: generated, hint: '' })
  expect(fields.revealed.value).toEqual({ password: true })
})
