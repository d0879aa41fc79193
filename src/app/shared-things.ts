import { ownIdentities } from '@/account/current-user'
import { accountRecords, type SharedThing } from '@/collections/personal/account-records'
import { sharedContacts } from '@/collections/personal/shared-contacts'
import { sharedFolders } from '@/collections/personal/shared-folders'
import { sharedPlayPositions } from '@/collections/personal/shared-positions'
import { SharedSettings } from '@/collections/personal/shared-settings'
import { getContactsService } from '@/contacts/contacts-service'
import { mediaPositionStore } from '@/files/media-position-store'
import { db } from '@/storage/database'
import { applyIncomingSettings } from '@/storage/settings/actions'
import { useFolderStore } from '@/stores/folders'

/**
 * Lists what this page shares with the account's other devices, with and without a local node. Something
 * new needs a module in `collections/personal/` and a line here.
 */
export const sharedThings = (): SharedThing[] => [
  new SharedSettings({ db, records: accountRecords, applyRemoteSettings: applyIncomingSettings }),
  sharedFolders((...snapshot) => useFolderStore().applyRemoteFolders(...snapshot)),
  sharedContacts(accountRecords, {
    setWriter: (writer) => getContactsService().setWriter(writer),
    async applyRemoteContacts(contacts, { owner, removedDids, ...source }) {
      // The user may have switched to another identity meanwhile.
      const identity = ownIdentities().find(({ did }) => did === owner)
      if (identity)
        await getContactsService().applyRemote(identity.id, contacts, removedDids, source)
    },
  }),
  ...sharedPlayPositions({ db, records: accountRecords, positions: mediaPositionStore }),
]
