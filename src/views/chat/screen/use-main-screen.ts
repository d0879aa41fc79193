/*
 * Builds the one context object that the composables of the main screen read from. The chat named
 * by the URL and the chat open in the store are tracked separately, and the state of opening, the
 * composer's chat and the hold on sending are derived from them. Choosing a chat changes the URL,
 * and a chat that the store forgets while the URL names it sends the user back to the list.
 */
import { computed, onScopeDispose } from 'vue'
import { useRouter } from 'vue-router'
import { showOutcome } from '@/shell/dialogs/toast'
import { closeOpenMenus } from '@/shell/menus'
import { useNavigation } from '@/shell/navigation'
import { askPushOnChatOpen } from '@/shell/push/ask-for-push'
import { openingState, routeChatOpenState } from '@/shell/opening/chat-opener'
import { useInterfaceLanguage } from '@/locales/language-choices'
import { useChatStore } from '@/stores/chat'
import { visibleChats } from '@/stores/panes'
import { useNodeAway } from '@/stores/node/use-node-away'
import { NAME_MAX_CHARS, shortLabel } from '@/text/short-label'
import { usePersonName } from '../../people/person-name'
import { usePeopleDialogs } from '../../people/use-people-dialogs'
import { useChatRoute } from '../notices/use-chat-route'
import { useForwarding } from '../selection/use-forwarding'
import { chatAddress, useChatAddress } from './use-chat-address'
import { useChatDialogs } from './use-chat-dialogs'
import { useLostConnection } from './use-lost-connection'
import { useScreenSearch } from './use-screen-search'
import type { MainScreenContext } from './main-screen-context'

/** Creates the state shared by the main screen's composables. Called once, by `ChatView`. */
export function useMainScreen(): MainScreenContext {
  const store = useChatStore()
  const router = useRouter()
  const { t } = useInterfaceLanguage()
  const address = useChatAddress()
  const isNodeAway = useNodeAway()
  const { routeChat } = address
  const { settingsSection } = useNavigation()

  const currentChat = computed(() => store.currentChat?.id)
  const openState = computed(() =>
    routeChatOpenState({
      routeChat: routeChat.value,
      currentChat: currentChat.value,
      failure: openingState.failure.value,
      shownChats: visibleChats.list.filter(store.windowOf),
    }),
  )
  const { rowOf } = store
  // The URL comes first, so while another chat is still opening, the composer already belongs to
  // that one and not to the chat open before.
  const composerChat = computed(() => routeChat.value ?? currentChat.value)

  const stopForgetting = store.onChatForgotten((chatId) => {
    // An invite's URL can name a chat too, and its card has to stay on screen even if that chat is
    // forgotten.
    if (chatId !== routeChat.value || address.onJoinRoute.value) return
    const row = rowOf(chatId)
    // When the user leaves it on this page, the action reports the outcome.
    if (row?.leftAt && !store.isLeaving(chatId))
      showOutcome('success', t('chat_view.left', { name: shortLabel(row.title, NAME_MAX_CHARS) }))
    // The chat may have been left on another device while the settings are open here.
    const settings = settingsSection.value
    // Replaces the history entry, so that going back does not lead to the forgotten chat.
    void router.replace({ path: '/', query: settings ? { settings } : {} })
  })
  // Without this, the listener would outlive the screen and go on redirecting.
  onScopeDispose(stopForgetting)

  return {
    store,
    isConnectionLost: useLostConnection(store),
    ...address,
    openState,
    composerChat,
    routeState: useChatRoute(currentChat, rowOf),
    sendHold: computed(() => {
      // The state of the chat comes before that of the node: a failed chat says so even while the
      // node is away. Undefined means that nothing holds sending back.
      if (openState.value === 'failed') return t('chat.input.send_hold_failed')
      if (openState.value === 'opening') return t('chat.input.send_hold_opening')
      return isNodeAway.value ? t('node_gate.title.connecting') : undefined
    }),
    rowOf,
    nameOf: usePersonName().personName,
    people: usePeopleDialogs(),
    chatDialogs: useChatDialogs(),
    forwarding: useForwarding(),
    search: useScreenSearch(() => composerChat.value),

    async chooseChat(chatId) {
      askPushOnChatOpen(store.allChats.length)
      // Pushing the address that is already shown changes nothing in the router, so the store has
      // to be told directly.
      if (chatId === currentChat.value) store.reopenChat(chatId)
      await router.push(chatAddress(chatId))
      await closeOpenMenus()
    },
  }
}
