import { ownIdentities } from '@/account/current-user'
import type { PersonalStateHooks } from '@/collections/personal/hooks'
import { getContactsService } from '@/contacts/contacts-service'
import { mediaPositionStore } from '@/files/media-position-store'
import { applyIncomingSettings } from '@/storage/settings/actions'
import { useFolderStore } from '@/stores/folders'

/** Connects `PersonalState` to the page's services that run with and without a local node. */
export const pageHooks = {
  positions: mediaPositionStore,
  applyRemoteSettings: applyIncomingSettings,
  applyRemoteFolders: (folders, source) => useFolderStore().applyRemoteFolders(folders, source),
  setContactsWriter: (writer) => getContactsService().setWriter(writer),
  async applyRemoteContacts(contacts, { owner, removedDids, ...source }) {
    // The user may have switched to another identity meanwhile.
    const identity = ownIdentities().find(({ did }) => did === owner)
    if (identity) await getContactsService().applyRemote(identity.id, contacts, removedDids, source)
  },
} satisfies Partial<PersonalStateHooks>
