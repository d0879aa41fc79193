import { isShellScreen, type NavScreen } from '@/shell/navigation'
import type { RouteOpenState } from '@/shell/opening/chat-opener'
import { readPlaylistAddress } from './playlist-address'

export type MainContent =
  | 'nothing'
  | 'join'
  | 'welcome'
  | 'settings'
  | 'search'
  | 'playlist'
  /** The notice that the code of messaging did not load. */
  | 'missing'
  /** The notice that a chat is being opened, or failed to open. */
  | 'opening'
  | 'chat'
  /** The card that is shown while no chat is open. */
  | 'pool'

export interface MainContentFacts {
  /** What the URL names. */
  screen: NavScreen
  isJoinCardShown: boolean
  /** Whether the user has an identity. Undefined until the identities have loaded. */
  hasIdentity: boolean | undefined
  isMessagingMissing: boolean
  /** The state of the chat in the URL. */
  openState: RouteOpenState
  /** Whether any chat is open, which need not be the one in the URL. */
  isChatOpen: boolean
  isSplit: boolean
  /** Whether the chat list is about to cover the content, as on a phone at the start or after Back, or to be imported. */
  isListComing: boolean
}

/** Decides what the main screen's content area shows. */
export function mainContent({ screen, hasIdentity, ...facts }: MainContentFacts): MainContent {
  if (!isShellScreen(screen)) return 'nothing'
  if (facts.isJoinCardShown) return 'join'
  if (hasIdentity === undefined) return 'nothing'
  // The key-vault extension, which may hold the user's identity, is chosen in the settings.
  const isChoosingVault = screen.kind === 'settings' && screen.section === 'security'
  if (!hasIdentity && !isChoosingVault) return 'welcome'

  if (screen.kind === 'settings' || screen.kind === 'search') return screen.kind
  if (screen.kind === 'playlist' && readPlaylistAddress(screen.playlist)) return 'playlist'
  if (facts.isMessagingMissing) return 'missing'

  // In a split view, the other pane stays on screen while a chat opens.
  const isOpening = facts.openState === 'opening' && !facts.isSplit
  if (isOpening || facts.openState === 'failed') return 'opening'
  if (facts.isChatOpen) return 'chat'
  return facts.isListComing ? 'nothing' : 'pool'
}
