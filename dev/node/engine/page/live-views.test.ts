/*
 * Compares what a local engine shows in its views with what pages show that reach the same engine
 * through a node. The engine is wrapped as the node's content, and five pages connect to that
 * node, each with a different option withheld. All six clients watch the same views while
 * messages, reactions, edits, deletions and pins change them. The values are compared before and
 * after these changes, once the known differences have been removed.
 */
import { expect, onTestFinished, test } from 'vitest'
import { startRelay } from '@dev/relay/relay'
import { setCurrentIdentity } from '@/account/current-user'
import type { ContractClient, ViewName, ViewParams } from '@/client/contract/types'
import { LocalClient } from '@/client/local/local-client'
import { MessagePins } from '@/stores/pins/message-pins'
import { contractDeps } from '@test/support/chat/contract'
import { groupOf } from '@test/support/chat/group'
import { connectPage } from '@test/support/node-page'
import { until } from '@test/support/until'
import type { NodeContent } from '../../content/content'
import { type Frame, isFrame, Refused, textOf } from '../../frame'
import { LocalNode } from '../../node'
import { VIEW_STATES } from './view-states'

/** Each page lacks one of the options that the node offers for its views. */
const MISSING_OPTIONS = ['none', 'patch', 'retune', 'relayed', 'win']
/**
 * Keep this a multiple of 10: the test pins one message in ten and expects exactly `MESSAGES / 10`
 * pins.
 */
const MESSAGES = 50

/** The members that do not travel, and those that only a node has. */
const ONE_SIDED: { [Name in ViewName]?: readonly string[] } = {
  chats: ['classKnown', 'createdAt', 'lastMessageId', 'lastMessageSenderId', 'authorId'],
  timeline: ['technicalData', 'originalContent', 'editCount', 'terms', 'win', 'deletedBy'],
  members: ['mutedUntil'],
  connection: ['health', 'node'],
}

const unused = () => Promise.reject(new Refused('unknown_command'))

/**
 * Takes the place of the hidden browser. The test sends its commands straight to the engine, so
 * just the views are served here.
 */
const contentOf = (engine: LocalClient): NodeContent => ({
  views: Object.keys(VIEW_STATES),
  commands: [],
  hasProfile: () => true,
  watch(view, params, onState) {
    // The value and its converter belong to the same view.
    const stateOf = VIEW_STATES[view as ViewName as 'chats'] as (value: unknown) => object
    // The round trip through JSON does what the way out of the browser does: undefined members
    // vanish, and the node gets a copy instead of the engine's own objects.
    return engine.watch(view as 'chats', params as never, (value) =>
      onState(JSON.parse(JSON.stringify(stateOf(value))) as Frame),
    )
  },
  command: unused,
  describeBytes: unused,
  readBytes: unused,
  wipe: async () => {},
})

/** Opens one page for each missing option, all behind the same node. */
async function openPages(node: LocalNode): Promise<ContractClient[]> {
  const pages: ContractClient[] = []
  for (const option of MISSING_OPTIONS) {
    // The pages share one node, so the option has to be set before each page connects, and the
    // pages open one after another.
    node.set({ without: [option] })
    const { gate, client, close } = connectPage(node)
    onTestFinished(close)
    await until(() => expect(gate.isAsking()).toBe(true))
    const password = 'correct horse'
    // The first page sets the node's password, and the later ones have to supply the same one.
    if (pages.length) gate.supply({ kind: 'password', password })
    else await gate.initialize(password)
    await gate.whenOpen()
    pages.push(client)
  }
  return pages
}

test('pages behind a node show what its engine has, through hundreds of changes', async () => {
  const relay = await startRelay()
  const { chat, all } = await groupOf(relay, ['Anna', 'Boris'])
  const [anna, boris] = all
  setCurrentIdentity(anna.avatar)
  const engine = new LocalClient(contractDeps(anna.service, () => anna.avatar))
  const node = new LocalNode({ engine: contentOf(engine) })
  await node.start()
  // The engine comes first and the pages follow in the order of `MISSING_OPTIONS`. `expectSame`
  // relies on this order.
  const clients = [engine, ...(await openPages(node))]

  const place = { chat, limit: 20 }
  const views: { [Name in ViewName]?: ViewParams[Name] } = {
    chats: {},
    timeline: place,
    reactions: place,
    receipts: place,
    members: { chat },
    periods: { chat },
    presence: { chat },
    files: { chat, includeParts: true },
    sending: { chat },
    collections: { chat },
    collection: { chat, owner: anna.did, name: 'pins' },
    connection: {},
    diagnostics: {},
    route: { chat },
    pools: {},
    profile: {},
    space: {},
    knocks: {},
    playlists: {},
  }
  const names = Object.keys(views) as ViewName[]
  const shown = clients.map(() => new Map<ViewName, unknown>())
  const stops = clients.map(() => new Map<ViewName, () => void>())
  let changes = 0
  const watch = (name: ViewName, params = views[name]!) => {
    for (const [at, client] of clients.entries())
      stops[at]!.set(
        name,
        client.watch(
          name,
          params,
          (value) => {
            // Values are kept by the view's name, so a second watch of the timeline writes to the
            // same place as the first.
            shown[at]!.set(name, value)
            changes++
          },
          { as: name },
        ),
      )
  }
  for (const name of names) watch(name)

  // A view that has shown nothing yet counts as null, since undefined has no JSON text to parse.
  const comparable = (name: ViewName, value: unknown = null) => {
    const text = JSON.stringify(value, (key, member: unknown) => {
      // The engine names a chat's last message in members of their own.
      if (key === 'lastMessage' && isFrame(member)) return { ...member, id: undefined }
      // Invites travel as other system messages.
      if (name === 'timeline' && isFrame(member) && /^(invite|system)$/.test(textOf(member.type)))
        return member.id
      // Returning undefined drops the member at whatever depth the key occurs in this view.
      return ONE_SIDED[name]?.includes(key) ? undefined : member
    })
    // A page behind a node knows its own identity by its DID.
    return JSON.parse(text.replaceAll(anna.avatar.id, anna.did)) as unknown
  }
  const expectSame = () =>
    until(() => {
      for (const name of names) {
        // Taking the engine's value off the front makes the index of a page equal to that of its
        // option.
        const [real, ...pages] = shown.map((values) => comparable(name, values.get(name)))
        for (const [at, option] of MISSING_OPTIONS.entries())
          expect(pages[at], `${name} without ${option}`).toEqual(real)
      }
    })
  await expectSame()

  const pins = new MessagePins(engine)
  // The engine acts for Anna, and the odd messages are hers, so the edits (1, 11, …) and deletions
  // (3, 13, …) concern her own messages. The chat is pinned at 5, 25 and 45 and unpinned at 15 and
  // 35.
  for (let at = 0; at < MESSAGES; at++) {
    const message = await (at % 2 ? anna : boris).say(chat, `message ${at}`)
    if (at % 5 === 0) await engine.command('reaction.add', { chat, message, emoji: '👍' })
    if (at % 10 === 1) await engine.command('message.edit', { chat, message, text: `new ${at}` })
    if (at % 10 === 3) await engine.command('message.delete', { chat, message })
    if (at % 10 === 5) await engine.command('chat.pin', { chat, pinned: at % 20 === 5 })
    if (at % 10 === 7) await pins.pin(chat, message)
    // Watches the timeline anew with a growing limit: 29, 49 and 69 at messages 9, 29 and 49.
    if (at % 20 === 9) watch('timeline', { chat, limit: 20 + at, win: at })
  }
  // The count covers all six clients, so this asks for more than 1200 calls in total.
  expect(changes / clients.length).toBeGreaterThan(200)
  const pinned = { values: { length: MESSAGES / 10 } }
  // Waits for all five pins in the engine itself, as the clients could otherwise agree on an
  // earlier state.
  await until(() => expect(shown[0]!.get('collection')).toMatchObject(pinned))
  await expectSame()

  // The watches end before the node that serves them, and the node before the relay.
  for (const watches of stops) for (const stop of watches.values()) stop()
  await node.stop()
  await relay.stop()
})
