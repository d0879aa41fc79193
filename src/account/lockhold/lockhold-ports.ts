import { definePorts, REQUIRED } from '@/base/ports'
import type { LockholdPullDeps } from './pull-account'

/** The page's own engine. Kept apart from the sync itself, which few users need to load. */
export const lockholdPorts = definePorts<LockholdPullDeps>('lockhold', {
  db: REQUIRED,
  keyStore: REQUIRED,
  chatKeys: REQUIRED,
  avatarKeys: REQUIRED,
  droppedChats: REQUIRED,
  connectForSync: REQUIRED,
})
