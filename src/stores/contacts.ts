/*
 * Keeps one shared, live copy of the current identity's contacts. A watcher on the identity's id
 * subscribes to the table and fills `contacts`, and the lookups by DID and by nickname are
 * computed from that, so they follow a changed table as well as a changed identity.
 */
import { createGlobalState } from '@vueuse/core'
import { computed, shallowRef, watch } from 'vue'
import { currentIdentity } from '@/account/current-user'
import { logError } from '@/base/errors'
import { db } from '@/storage/database'
import { liveQuery } from '@/storage/db/live-query'
import type { ContactRow } from '@/storage/schema'

/** Nicknames by DID and by avatar id. */
export type Nicknames = ReadonlyMap<string, string>

const NO_NICKNAMES: Nicknames = new Map()

/** The current identity's address book. It follows the table, which other tabs change too. */
export const useContacts = createGlobalState(() => {
  /** Undefined until the book has been read. */
  const contacts = shallowRef<readonly ContactRow[]>()
  watch(
    () => currentIdentity()?.id,
    (localUserId, _, onCleanup) => {
      // Drops the former identity's rows at once, before the new query has answered.
      contacts.value = undefined
      if (!localUserId) return
      const query = liveQuery(() => db.contacts.where({ localUserId }).toArray()).subscribe({
        next: (rows) => void (contacts.value = rows),
        error(error) {
          logError('[Contacts] The contacts were not read:')(error)
          // A failed first read counts as an empty book, so nobody waits for it forever. Rows that
          // were read before stay.
          contacts.value ??= []
        },
      })
      onCleanup(() => query.unsubscribe())
    },
    { immediate: true },
  )
  const byDid = computed(() => new Map(contacts.value?.map((row) => [row.avatarDid, row])))

  const nicknames = computed<Nicknames>(() => {
    // A row with both ids yields two entries with the same nickname, one without a nickname yields
    // none.
    const entries = (contacts.value ?? []).flatMap(({ avatarDid, avatarId, nickname }) =>
      [avatarDid, avatarId].flatMap((id) => (id && nickname ? [[id, nickname] as const] : [])),
    )
    // The shared empty map keeps its identity, so rereading a book without nicknames is no change
    // to those who use it.
    return entries.length ? new Map(entries) : NO_NICKNAMES
  })
  return { contacts, nicknames, contactOf: (did: string) => byDid.value.get(did) }
})
