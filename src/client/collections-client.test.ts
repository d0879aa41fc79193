/*
 * Tests CollectionsClient against a small in-memory contract. Commands change the fake's
 * declarations and values, and `watch` answers from them at once, so each read sees the writes
 * before it. Most tests check the order of items through `keys`, which joins their ids into a
 * string such as "ABC". Some put values directly into the contract to imitate what other members
 * may write.
 */
import { expect, test } from 'vitest'
import { CollectionsClient, newCollectionName } from './collections-client'
import type { CollectionEntry, CollectionRecord, ContractClient } from './contract/types'

/**
 * The prefix `x.pl.` marks a playlist. Item calls do not look up a declaration, so these tests can
 * use the list without creating it.
 */
const LIST = { owner: 'anna', name: 'x.pl.00000001' }
const ANNA = { id: 'anna', name: 'Anna' }

interface Write {
  key: string
  pointer?: CollectionRecord['pointer']
  state?: unknown
}

/** A contract that holds the declarations and values of one chat. */
function fakeContract() {
  const declared: CollectionEntry[] = []
  const values = new Map<string, CollectionRecord>()
  const views: Record<string, () => unknown> = {
    profile: () => ({ self: ANNA }),
    collections: () => ({ collections: declared }),
    collection: () => ({ values: [...values.values()] }),
  }
  const fake = {
    isAllowed: true,
    declared,
    values,
    // A write without a pointer removes the value, as `removeItem` expects.
    put: ({ key, pointer, state }: Write) =>
      pointer
        ? void values.set(key, { key, pointer, state, ts: 1, author: ANNA })
        : void values.delete(key),
    watch: (view: string, _: unknown, onValue: (value: unknown) => void) => {
      onValue(views[view]?.())
      return () => {}
    },
    command: async (name: string, params: Write & CollectionEntry) => {
      if (!fake.isAllowed) return { ok: false, code: 'denied', message: 'not_allowed' }
      if (name === 'collection.write') fake.put(params)
      else declared.push({ ...params, owner: ANNA, exists: true, mayWrite: true })
      return { ok: true, value: {} }
    },
  }
  return fake
}

function open() {
  const contract = fakeContract()
  // The fake covers the two members that the client uses, without their generic types.
  const lists = new CollectionsClient(contract as unknown as ContractClient)
  const keys = async () => (await lists.items('c', LIST)).map(({ pointer }) => pointer.i).join('')
  // Adds run one after another because each reads the list to find the last order. Started
  // together, they could all see the same list and choose the same order.
  const add = (...ids: string[]) =>
    ids.reduce<Promise<void>>(
      (before, i) => before.then(() => lists.add('c', LIST, { y: 'file', i })),
      Promise.resolve(),
    )
  return { contract, lists, keys, add }
}

test('names a list after its kind, and declares it with the chosen right', async () => {
  const { contract, lists } = open()
  const { owner, name } = await lists.create('c', { kind: 'playlist', title: 'Road', w: 'a' })
  expect({ owner, name }).toEqual({ owner: 'anna', name: expect.stringMatching(/^x\.pl\.\w{8}$/) })
  expect(newCollectionName('selection')).toMatch(/^x\.sel\.[0-9a-z]{8}$/)
  expect(contract.declared[0]).toMatchObject({
    title: 'Road',
    description: { r: 'l', h: 0, p: 30, ot: ['file'], sk: 'order', w: 'a' },
  })
  // This copy differs only in its name, which has neither known prefix, so `lists` must leave it
  // out.
  contract.declared.push({ ...contract.declared[0]!, name: 'pins' })
  expect(await lists.lists('c')).toEqual([
    { owner, name, kind: 'playlist', title: 'Road', w: 'a', mayWrite: true },
  ])
})

test('adds an item once, and moves, captions and removes items', async () => {
  const { contract, lists, keys, add } = open()
  // The second "A" has the key `file:A`, which the list already holds, so nothing is written for
  // it.
  await add('A', 'B', 'A', 'C')
  expect(await keys()).toBe('ABC')
  expect(contract.values.get('file:A')?.state).toEqual({ o: 'V' })

  await lists.move('c', LIST, 'file:C', { before: 'file:A' })
  expect(await keys()).toBe('CAB')
  await lists.setCaption('c', LIST, 'file:C', 'loud')
  // A move writes the whole item again, so the caption set above must be carried along.
  await lists.move('c', LIST, 'file:C', { after: 'file:B' })
  expect(await keys()).toBe('ABC')
  expect((await lists.items('c', LIST)).at(-1)).toMatchObject({ caption: 'loud' })

  await lists.removeItem('c', LIST, 'file:B')
  // The anchor is gone by now, so the move must change nothing.
  await lists.move('c', LIST, 'file:A', { after: 'file:B' })
  expect(await keys()).toBe('AC')
})

test('an item with a malformed order does not keep others from being added', async () => {
  const { contract, keys, add } = open()
  await add('A')
  // "~" is not a valid order and sorts after the letters. Adding B must skip it and continue from
  // A's order, which puts B between A and X.
  contract.put({ key: 'file:X', pointer: { y: 'file', i: 'X' }, state: { o: '~' } })
  await add('B')
  expect(await keys()).toBe('ABX')
})

test('moves an item between others that were added at the same time, or have a malformed order', async () => {
  const { contract, lists, keys, add } = open()
  const put = (i: string, o: string) =>
    contract.put({ key: `file:${i}`, pointer: { y: 'file', i }, state: { o } })
  put('A', 'V')
  put('B', 'V')
  put('C', 'V')
  await add('D')
  // A, B and C share the order "V", so nothing fits between A and B. D gets an order above "V",
  // and B and C are then rewritten above D, which gives "ADBC".
  await lists.move('c', LIST, 'file:D', { before: 'file:B' })
  expect(await keys()).toBe('ADBC')
  put('X', '~')
  // No order can follow the malformed one, so X first gets a valid order after C, and A is then
  // placed after X.
  await lists.move('c', LIST, 'file:A', { after: 'file:X' })
  expect(await keys()).toBe('DBCXA')
  await lists.move('c', LIST, 'file:A', { before: 'file:D' })
  expect(await keys()).toBe('ADBCX')
})

test('rejects with the refusal of a command', async () => {
  const { contract, lists, add } = open()
  // Nothing has been declared, so `rename` fails on its own lookup before it sends a command.
  await expect(lists.rename('c', LIST, 'New')).rejects.toThrow('no_collection')
  contract.isAllowed = false
  await expect(add('A')).rejects.toMatchObject({ name: 'CollectionRefusal', code: 'denied' })
})
