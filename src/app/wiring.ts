import { currentIdentity, localUser } from '@/account/current'
import { adoptSettings } from '@/account/owner'
import { setKeySharingAsker } from '@/chat/rotation/sharing'
import { chatPorts, setChatPorts } from '@/chat/ports'
import { nodeFacade } from '@/client/node/current'
import { detectLocale, i18n, loadLocale, translate } from '@/locales'
import { computeMailboxChatId } from '@/protocol/crypto/vault-keys'
import { relayPorts, setRelayPorts } from '@/relay/ports'
import { setSearchFacade } from '@/search/contract'
import { setStoragePorts } from '@/storage/ports'
import { chatContract } from '@/stores/chat/contract'
import { setChatStorePorts } from '@/stores/chat/ports'
import { visibleChats } from '@/stores/panes'
import { confirmDialog } from '@/shell/dialogs/queue'
import { onChatRecheck } from '@/shell/navigation'
import { noteChatOpeningStep } from '@/shell/opening/trace'

/**
 * Hands the lower floors what they ask of those above. Comes before anything starts, and so imports
 * nothing of the engine, which arrives later.
 */
export function fillPorts(): void {
  fillStoragePorts()
  setRelayPorts({ ...relayPorts(), node: hasNode })
  fillChatPorts()
  setChatStorePorts({ noteOpeningStep: noteChatOpeningStep, onChatRecheck })
  setSearchFacade(chatContract)
  setKeySharingAsker((purpose) =>
    confirmDialog.confirm(
      translate('key_sharing.ask.title'),
      translate(`key_sharing.ask.${purpose}`),
      translate('key_sharing.ask.confirm'),
    ),
  )
}

const mailbox = () => import('@/account/mailbox-pool')
const hasNode = (): boolean => nodeFacade() !== null

function fillStoragePorts(): void {
  setStoragePorts({
    locale: detectLocale,
    text: (key) => (i18n.global.te(key, 'en') ? translate(key) : null),
    account: {
      localUser,
      adoptSettings,
      publishSettingsChange() {},
      saveVaultSoon: async () => {},
    },
    effects: {
      locale(code) {
        // Nothing waits for a table of texts.
        loadLocale(String(code)).catch((error: unknown) =>
          console.warn('[Locales] The texts of the account did not load:', error),
        )
        return true
      },
    },
  })
}

function fillChatPorts(): void {
  const { knocks, screens } = chatPorts()
  setChatPorts({
    identity: { current: currentIdentity, settings: () => localUser()?.settings ?? null },
    knocks: {
      ...knocks,
      ensureMailboxPool: async () => (await mailbox()).ensureMailboxPool(),
      mailboxKey: async () => (await (await mailbox()).mailboxPublicKey()) ?? '',
      configure: (rules) => (rules ? computeMailboxChatId(rules.mailboxPublicKey) : ''),
    },
    screens: {
      ...screens,
      text: (key, values) => i18n.global.t(key, values ?? {}),
      chatsOnScreen: () => visibleChats.list,
      noteChatOpeningStep,
    },
    node: hasNode,
  })
}
