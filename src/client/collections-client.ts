import { compareStrings, isNonEmptyString, omitNullish } from '@/base/values'
import { isOrderKey, orderKeyBetween } from '@/collections/rules/order-keys'
import { pointerKey } from '@/collections/rules/records'
import { isRecord } from '@/protocol/encoding'
import type { CollectionDescription, RecordPointer } from '@/protocol/events/collection-events'
import { once } from './contract/once'
import type {
  CollectionRecord,
  CollectionRef,
  CommandAnswer,
  CommandParams,
  ContractClient,
} from './contract/types'

// The lists that members keep in a chat: playlists of audio files, and selections of any files and
// messages. Each list is a custom collection. The prefix of its name tells its kind.

export type CollectionListKind = 'playlist' | 'selection'

/** Who may change a list: all members, admins, or only its owner. */
export type CollectionWriteRight = 'm' | 'a' | 'o'

/** Identifies a list within its chat. The owner is a DID. */
export type CollectionListRef = Pick<CollectionRef, 'owner' | 'name'>

export interface CollectionListInfo extends CollectionListRef {
  kind: CollectionListKind
  title: string
  w: string
  /** Whether the user may change its items. */
  mayWrite: boolean
}

export interface CollectionItem {
  key: string
  pointer: RecordPointer
  /** Sorts the items as plain text. */
  order: string
  caption?: string
  author: string
}

/** An item next to which another one is moved. */
export type CollectionAnchor = { before: string } | { after: string }

/** Thrown when a command on a list is refused. */
export class CollectionRefusal extends Error {
  override readonly name = 'CollectionRefusal'

  constructor(
    readonly code: string,
    message: string,
  ) {
    super(message)
  }
}

type Template = Omit<CollectionDescription, 'w'>

const BASE = { r: 'l', h: 0, p: 30, sk: 'order' }
const PLAYLIST_TEMPLATE: Template = { ...BASE, ot: ['file'] }
const SELECTION_TEMPLATE: Template = { ...BASE, ot: ['file', 'message'] }

const KINDS = {
  playlist: { prefix: 'x.pl.', template: PLAYLIST_TEMPLATE },
  selection: { prefix: 'x.sel.', template: SELECTION_TEMPLATE },
}

const kindOf = (name: string): CollectionListKind | undefined =>
  (['playlist', 'selection'] as const).find((kind) => name.startsWith(KINDS[kind].prefix))

/** Returns a new name for a list: the prefix of its kind and 8 random base-36 digits. */
export function newCollectionName(kind: CollectionListKind): string {
  const digits = Array.from(crypto.getRandomValues(new Uint8Array(8)), (byte) =>
    (byte % 36).toString(36),
  )
  return KINDS[kind].prefix + digits.join('')
}

/** Reads and writes the lists of chats. Every method rejects with what went wrong. */
export class CollectionsClient {
  constructor(private readonly client: Pick<ContractClient, 'command' | 'watch'>) {}

  /** Returns the current identity's DID. */
  async me(): Promise<string> {
    const { self } = await once(this.client, 'profile', {})
    if (!self?.id) throw new Error('no_identity')
    return self.id
  }

  async create(
    chat: string,
    { kind, title, w }: { kind: CollectionListKind; title: string; w: CollectionWriteRight },
  ): Promise<CollectionListRef> {
    const name = newCollectionName(kind)
    await this.declare({ chat, name, title, description: { ...KINDS[kind].template, w } })
    // It belongs to the identity that takes part in the chat, which need not be the current one.
    const list = (await this.lists(chat)).find((each) => each.name === name)
    return { owner: list?.owner ?? (await this.me()), name }
  }

  async declare(params: CommandParams['collection.declare']): Promise<void> {
    requireAccepted(await this.client.command('collection.declare', params))
  }

  /** Writes one item, or removes it if no body is given. */
  async write(
    chat: string,
    { owner, name }: CollectionListRef,
    key: string,
    body: { pointer: RecordPointer; state: Record<string, unknown> } | undefined,
  ): Promise<void> {
    const params = { chat, owner, name, key, ...body }
    requireAccepted(await this.client.command('collection.write', params))
  }

  /** Returns a chat's playlists and selections, sorted by title. */
  async lists(chat: string): Promise<CollectionListInfo[]> {
    const { collections } = await once(this.client, 'collections', { chat })
    return collections
      .flatMap(({ owner, name, exists, mayWrite, title = '', description }) => {
        const kind = kindOf(name)
        return kind && exists && description
          ? [{ owner: owner.id, name, kind, title, w: description.w, mayWrite }]
          : []
      })
      .sort((a, b) => a.title.localeCompare(b.title))
  }

  /** Returns a list's items in their order. */
  async items(chat: string, { owner, name }: CollectionListRef): Promise<CollectionItem[]> {
    const { values } = await once(this.client, 'collection', { chat, owner, name })
    return itemsOf(values)
  }

  /** Appends an item, unless the list already has it. */
  async add(
    chat: string,
    list: CollectionListRef,
    pointer: RecordPointer,
    { caption }: { caption?: string } = {},
  ): Promise<void> {
    const key = pointerKey(pointer)
    const items = await this.items(chat, list)
    if (items.some((item) => item.key === key)) return
    // A member can write any text as an order. It must not keep the others from adding items.
    const last = items.findLast((item) => isOrderKey(item.order))
    await this.write(
      chat,
      list,
      key,
      bodyOf({ pointer, order: orderKeyBetween(last?.order), caption }),
    )
  }

  async move(
    chat: string,
    list: CollectionListRef,
    key: string,
    anchor: CollectionAnchor,
  ): Promise<void> {
    const items = await this.items(chat, list)
    const moved = items.find((item) => item.key === key)
    const others = items.filter((item) => item !== moved)
    const isBefore = 'before' in anchor
    const at = others.findIndex((item) => item.key === (isBefore ? anchor.before : anchor.after))
    if (!moved || at < 0) return
    const place = isBefore ? at : at + 1
    for (const item of placeBetween(others.slice(0, place), moved, others.slice(place)))
      await this.write(chat, list, item.key, bodyOf(item))
  }

  async setCaption(
    chat: string,
    list: CollectionListRef,
    key: string,
    caption?: string,
  ): Promise<void> {
    const item = (await this.items(chat, list)).find((each) => each.key === key)
    if (item) await this.write(chat, list, key, bodyOf({ ...item, caption }))
  }

  async removeItem(chat: string, list: CollectionListRef, key: string): Promise<void> {
    await this.write(chat, list, key, undefined)
  }

  /** Deletes the list for all members. */
  async deleteList(chat: string, { owner, name }: CollectionListRef): Promise<void> {
    await this.declare({ chat, owner, name, delete: true })
  }

  async rename(chat: string, { owner, name }: CollectionListRef, title: string): Promise<void> {
    const lists = await this.lists(chat)
    const list = lists.find((each) => each.owner === owner && each.name === name)
    if (!list) throw new Error('no_collection')
    const description = { ...KINDS[list.kind].template, w: list.w }
    await this.declare({ chat, owner, name, title, description })
  }
}

/** Reads the values of a list as its items, in their order. */
export function itemsOf(values: readonly CollectionRecord[]): CollectionItem[] {
  const byKey = new Map(values.map((value) => [value.key, itemOf(value)]))
  return [...byKey.values()].sort(
    (a, b) => compareStrings(a.order, b.order) || compareStrings(a.key, b.key),
  )
}

/**
 * Gives `moved` an order between the items above and below it. Returns the items to write.
 *
 * Usually that is only the moved one. But members who add items at the same time give them the same
 * order, and any member can write a malformed one. Nothing fits between such items, so those next
 * to the new place get a new order as well.
 */
function placeBetween(
  above: readonly CollectionItem[],
  moved: CollectionItem,
  below: readonly CollectionItem[],
): CollectionItem[] {
  const lowerAt = above.findLastIndex(({ order }) => isOrderKey(order))
  const lower = above[lowerAt]?.order ?? ''
  const upper = below.find(({ order }) => isOrderKey(order) && order > lower)?.order

  const placed: CollectionItem[] = []
  let last = lower
  const placeNext = (item: CollectionItem): void => {
    last = orderKeyBetween(last || undefined, upper)
    placed.push({ ...item, order: last })
  }
  for (const item of [...above.slice(lowerAt + 1), moved]) placeNext(item)
  for (const item of below) {
    if (item.order > last) break
    placeNext(item)
  }
  return placed
}

function itemOf({ key, pointer, state, author }: CollectionRecord): CollectionItem {
  const { o, n } = isRecord(state) ? state : {}
  return {
    key,
    pointer: pointer ?? { y: 'file', i: key },
    order: isNonEmptyString(o) ? o : '',
    ...(isNonEmptyString(n) && { caption: n }),
    author: author.id,
  }
}

const bodyOf = ({
  pointer,
  order,
  caption,
}: Pick<CollectionItem, 'pointer' | 'order'> & { caption?: string | undefined }) => ({
  pointer,
  state: { o: order, ...omitNullish({ n: caption || undefined }) },
})

function requireAccepted(answer: CommandAnswer<unknown>): void {
  if (!answer.ok) throw new CollectionRefusal(answer.code, answer.message)
}
