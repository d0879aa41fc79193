import { logError } from '@/base/errors'
import { SharedRuns } from '@/base/shared-runs'
import type {
  AccountRecords,
  AccountSnapshot,
  SharedThing,
} from '@/collections/personal/account-records'
import { fieldsOf } from '@/protocol/encoding'
import { liveQuery } from '@/storage/db/live-query'
import { validateAvatarName } from './create-avatar'
import { adoptAvatarName, type ProfileDeps } from './profile-changes'

/** The key of the record that tells which name the user has chosen for an identity, and when. */
export const NAME_KEY = 'avatar:name'

/** Publishes the current identity's name once the user has changed it, and adopts later changes. */
export class SharedName implements SharedThing {
  readonly name = 'settings'
  readonly #publishing = new SharedRuns(() => this.#publish())

  constructor(private readonly deps: ProfileDeps & { records: AccountRecords }) {}

  /** Follows the database, because another tab can change the name too. */
  start = (): (() => void) =>
    liveQuery(() => this.deps.db.avatars.toArray()).subscribe({
      next: () => void this.publish().catch(logError('[AccountRecords] Name not published:')),
      error: logError('[AccountRecords] Names are not followed:'),
    }).unsubscribe

  publish = (): Promise<void> => this.#publishing.run('')

  async apply({ place: { owner }, values }: AccountSnapshot): Promise<void> {
    const record = values.find(({ key }) => key === NAME_KEY)
    const name = fieldsOf(record?.state).v
    if (record && typeof name === 'string' && !validateAvatarName(name))
      await adoptAvatarName(this.deps, owner, name, record.ts)
    await this.publish()
  }

  async #publish(): Promise<void> {
    const { db, records } = this.deps
    const { owner } = records.target ?? {}
    const avatar = owner && (await db.avatars.where({ did: owner }).first())
    if (!avatar || !avatar.nameAt) return
    const { name: v, nameAt: setAt } = avatar
    const published = await records.read(this.name, NAME_KEY)
    if (setAt <= (published?.ts ?? 0) || fieldsOf(published?.state).v === v) return
    const body = { t: { y: 'account', i: owner }, s: { v } }
    await records.write(this.name, NAME_KEY, body, { owner, setAt })
  }
}
