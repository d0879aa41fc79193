/*
 * Checks both halves of an account replacement: erasing the device with the file left behind, and
 * the next start that imports it. The helpers `replace` and `start` pass ports that write their
 * names into a list, so each case compares the exact order of calls. A port that a case overrides
 * no longer writes its name, unless the override does so itself.
 */
import { expect, test, vi } from 'vitest'
import { replaceAccount, type ReplaceAccountPorts } from './replace-account'
import { type ReimportPorts, startWithParcel } from './start-with-parcel'

async function replace(changes: Partial<ReplaceAccountPorts> = {}) {
  const calls: string[] = []
  const note = (name: string) => async () => void calls.push(name)
  await replaceAccount('file', 'password', '', {
    holdLock: async () => () => calls.push('unlock'),
    reset: async () => ({ type: 'done' }),
    reacquire: note('reacquire'),
    forgetExternal: note('forget'),
    initNode: null,
    leave: note('leave'),
    announceEnd: () => calls.push('end'),
    reload: () => calls.push('reload'),
    refused: () => calls.push('refused'),
    ...changes,
  })
  return calls
}

test('leaves the file and reloads while the other tabs wait', async () => {
  // Neither 'end' nor 'unlock' appears: the lock goes with the page, and the other tabs wait until
  // the import is over.
  expect(await replace()).toEqual(['forget', 'leave', 'reload'])
})

test('gives the databases back when the reset is refused', async () => {
  const refusal = { type: 'refused', step: 'node', reason: 'wait' } as const
  const calls = await replace({ reset: async () => refusal })
  // The page has its databases back before the other tabs are told to go on and the lock is
  // released.
  expect(calls).toEqual(['reacquire', 'end', 'unlock', 'refused'])
})

const fail = () => Promise.reject(new Error('no'))

// After the erasure, a failure may cost the file but not the reload. 'end' is expected just where
// no file was left, since no import will follow that could announce it.
test.each<[string, Partial<ReplaceAccountPorts>, string[]]>([
  ['the extension stays connected', { forgetExternal: fail }, ['leave', 'reload']],
  ['the file cannot be stored', { leave: fail }, ['forget', 'end', 'reload']],
  ['the node has no password', { initNode: async () => false }, ['forget', 'end', 'reload']],
])('always reloads after the reset: %s', async (_, changes, calls) => {
  vi.spyOn(console, 'error').mockReturnValue()
  expect(await replace(changes)).toEqual(calls)
})

async function start(changes: Partial<ReimportPorts> = {}) {
  const calls: string[] = []
  const note = (name: string) => async () => void calls.push(name)
  const outcome = await startWithParcel({
    peek: async () => ({ mine: true }),
    read: async () => 'file',
    discard: note('discard'),
    lockHeldElsewhere: async () => false,
    waitElsewhere: () => calls.push('wait'),
    orphan: async () => 'continue',
    holdLock: async () => () => calls.push('unlock'),
    announceBegin: () => calls.push('begin'),
    announceEnd: () => calls.push('end'),
    importing: (on) => calls.push(on ? 'cover' : 'uncover'),
    askPassword: async () => 'password',
    importNow: async (file, password) => void calls.push(`import ${file} ${password}`),
    ...changes,
  }).catch(() => 'failed')
  // The outcome comes first in the list, though it is known last. A start that throws is listed as
  // 'failed'.
  return [outcome, ...calls]
}

const other = async () => ({ mine: false })
/**
 * The file is discarded after the import, so a tab that closes in between can try again.
 */
const whole = ['cover', 'begin', 'import file password', 'discard', 'uncover', 'end', 'unlock']

// An own file skips the lock check and the question to the user. A parcel from another tab leads
// to waiting while the lock is held elsewhere, and otherwise to that question. When the import
// breaks off, 'discard' is missing, so the file stays for the next start, but the cover and the
// lock are still taken away.
test.each<[string, Partial<ReimportPorts>, string[]]>([
  ['no file', { peek: async () => undefined }, ['none', 'uncover']],
  ['own file', {}, ['imported', ...whole]],
  ['the file of a closed tab', { peek: other }, ['imported', ...whole]],
  [
    'the file of a closed tab, not wanted',
    { peek: other, orphan: async () => 'cancel' },
    ['cancelled', 'discard', 'end'],
  ],
  ["another tab's file", { peek: other, lockHeldElsewhere: async () => true }, ['waiting', 'wait']],
  [
    'a file that is gone',
    { read: async () => undefined },
    ['none', 'cover', 'begin', 'uncover', 'end', 'unlock'],
  ],
  [
    'no password',
    { askPassword: async () => undefined },
    ['cancelled', 'cover', 'begin', 'discard', 'uncover', 'end', 'unlock'],
  ],
  [
    'an import that breaks off',
    { importNow: fail },
    ['failed', 'cover', 'begin', 'uncover', 'end', 'unlock'],
  ],
])('starts after a replacement with %s', async (_, changes, expected) => {
  expect(await start(changes)).toEqual(expected)
})
