import type { NodeClient } from '@/client/contract/types'
import { once } from '@/client/contract/once'
import { SeenRemovals } from '@/client/node/companions/seen-removals'
import type {
  AccountCollections,
  AccountPlace,
  SharedAccount,
  WriteOptions,
} from '@/collections/personal/account-records'
import type {
  PersonalRecordBody,
  PersonalValue,
  StorageTarget,
} from '@/collections/personal/record-store'
import { watchView } from '../watch-view'

interface NodeCollectionsDeps {
  client: NodeClient
  isOpen: () => boolean
  /** Whether what the account lacks may be published from this page. */
  mayPublishMissing: boolean
}

/** The account's collections in a local node. */
export class NodeCollections implements AccountCollections {
  /** The storage chats in which the account has been seen to have its seat. */
  readonly #seated = new Set<string>()
  /** The newest state of each watched collection. */
  readonly #values = new Map<string, readonly PersonalValue[]>()
  readonly #removals = new SeenRemovals()

  constructor(private readonly deps: NodeCollectionsDeps) {}

  watchAccount = (listener: (account: SharedAccount) => void): (() => void) => {
    const { client, mayPublishMissing: isCaughtUp } = this.deps
    return watchView(client, 'profile', {}, ({ self, storageChat: chat, syncEnabled: syncing }) =>
      listener({
        target: self && chat ? { chat, owner: self.id } : undefined,
        syncing,
        isCaughtUp,
      }),
    )
  }

  watch(place: AccountPlace, listener: () => void): () => void {
    return watchView(this.deps.client, 'collection', place, ({ values }) => {
      this.#removals.take(place, place.name, values)
      this.#values.set(idOf(place), values)
      listener()
    })
  }

  /** A change of the removals always changes the values too, since both come from the same view. */
  watchRemovals = (): (() => void) => () => {}

  async value(place: AccountPlace, key: string): Promise<PersonalValue | undefined> {
    return (await this.values(place)).find((value) => value.key === key)
  }

  values = async (place: AccountPlace): Promise<readonly PersonalValue[]> =>
    this.#values.get(idOf(place)) ?? (await once(this.deps.client, 'collection', place)).values

  removals = async ({ name, ...target }: AccountPlace): Promise<Map<string, number>> =>
    this.#removals.of(target, name)

  /** After an import, the node refuses records until it has synced the account's seat. */
  async canWrite({ chat, owner }: StorageTarget): Promise<boolean> {
    const { client, isOpen } = this.deps
    if (!isOpen()) return false
    if (this.#seated.has(chat)) return true
    const members = await once(client, 'members', { chat }).catch(() => undefined)
    if (members?.active.some(({ did }) => did === owner)) this.#seated.add(chat)
    return this.#seated.has(chat)
  }

  async store(
    place: AccountPlace,
    key: string,
    body: PersonalRecordBody | undefined,
    { now, setAt, origin = 'user' }: WriteOptions,
  ): Promise<void> {
    const record = { ...place, key, now, setAt, ...(body && { pointer: body.t, state: body.s }) }
    const answer = await this.deps.client.command('collection.write', record, { origin })
    if (!answer.ok) throw new Error(`${answer.code}: ${answer.message}`)
  }
}

const idOf = ({ chat, owner, name }: AccountPlace) => [chat, owner, name].join(' ')
