/*
 * Connects each view's name with the function that converts its state. A caller looks up the name
 * and calls the mapper with the node's record and the context of the watch; the table itself holds
 * no state.
 */
import type { ViewName, ViewValues } from '../../contract/types'
import type { NodeRecord } from '../readers'
import {
  blockedValue,
  connectionValue,
  diagnosticsValue,
  knocksValue,
  nodeProfileValue,
  playlistsValue,
  poolsValue,
  spaceValue,
} from './account'
import {
  activityValue,
  callViewFromNode,
  collectionsValue,
  collectionValue,
  membersValue,
  periodsValue,
  presenceValue,
  reactionsValue,
  receiptsValue,
  routeValue,
  sendingValue,
} from './chat-parts'
import { chatsValue } from './chats'
import { downloadsValue, foldersValue, keepersValue, queueValue } from './device'
import { filesValue } from './files'
import { timelineValue } from './timeline'
import type { ViewContext } from './view-context'

/** Turns the state that the node has sent for a view into the view's value. */
export const VIEW_MAPPERS: {
  /**
   * The type demands a mapper for each name in `ViewName`, returning that view's own value, so a
   * new view does not compile until it is added here. Mappers that take only the state fit as
   * well, since a function may ignore further arguments.
   */
  readonly [Name in ViewName]: (state: NodeRecord, context: ViewContext) => ViewValues[Name]
} = {
  chats: chatsValue,
  timeline: timelineValue,
  members: membersValue,
  periods: periodsValue,
  files: filesValue,
  sending: sendingValue,
  reactions: reactionsValue,
  receipts: receiptsValue,
  presence: presenceValue,
  collections: collectionsValue,
  collection: collectionValue,
  playlists: playlistsValue,
  profile: nodeProfileValue,
  connection: connectionValue,
  diagnostics: diagnosticsValue,
  route: routeValue,
  pools: poolsValue,
  call: callViewFromNode,
  knocks: knocksValue,
  space: spaceValue,
  blocked: blockedValue,
  activity: activityValue,
  folders: foldersValue,
  keepers: keepersValue,
  downloads: downloadsValue,
  queue: queueValue,
}
