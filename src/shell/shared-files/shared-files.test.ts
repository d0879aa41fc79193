import { expect, it } from 'vitest'
import { createDrain, type SharedFile } from './native-shared-files'
import { decideOnSharedFiles } from './share-flow'

it.each([
  [{ files: 0 }, { kind: 'nothing' }],
  [{ isAccountFile: true }, { kind: 'import' }],
  [{ isAccountFile: true, chats: 1 }, { kind: 'ask-import-or-send' }],
  [{ identities: 1, chats: 1 }, { kind: 'pick-chat' }],
  [{ identities: 1 }, { kind: 'error', reason: 'no-chats' }],
  [{}, { kind: 'error', reason: 'no-avatar' }],
])('with %o decides %o', (facts, decision) => {
  const nothing = { files: 1, isAccountFile: false, identities: 0, chats: 0 }
  expect(decideOnSharedFiles({ ...nothing, ...facts })).toEqual(decision)
})

it('loses no share that is announced while another is being read', async () => {
  const file = (name: string): SharedFile => ({ path: `/${name}`, name, mime: '', size: 1 })
  let waiting = [file('a')]
  const taken: string[] = []
  let running = 0
  const drain = createDrain(
    {
      async consumePending() {
        expect(++running).toBe(1)
        const files = waiting
        waiting = []
        await Promise.resolve()
        running--
        return { found: files.length > 0, files }
      },
    },
    (files) => taken.push(...files.map(({ name }) => name)),
  )
  const first = drain()
  waiting.push(file('b'))
  await Promise.all([first, drain()])
  expect(taken).toEqual(['a', 'b'])
})
