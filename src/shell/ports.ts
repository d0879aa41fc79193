/*
 * Connects the storage, relay and chat modules to the account, the locales and the node through
 * their port setters, so that they receive these functions instead of importing them here.
 */
import { currentIdentity, localUser } from '../account/current'
import { adoptSettings } from '../account/owner'
import { chatPorts, setChatPorts } from '../chat/ports'
import { nodeFacade } from '../client/node/current'
import { detectLocale, i18n, loadLocale, translate } from '../locales'
import { relayPorts, setRelayPorts } from '../relay/ports'
import { setStoragePorts } from '../storage/ports'

/** Hands the lower floors what they ask of those above. Comes before anything starts. */
export function fillPorts(): void {
  // A function, not a value: the node is looked up at each call, so one that appears later is
  // noticed.
  const hasNode = () => nodeFacade() !== null

  setStoragePorts({
    locale: detectLocale,
    // A key without an English text gives null rather than the key itself.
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
        // Returned before the texts have loaded; a failed load only leaves a warning.
        return true
      },
    },
  })
  // Each setter gets the present ports spread first, so entries not named here keep their values.
  setRelayPorts({ ...relayPorts(), node: hasNode })
  setChatPorts({
    identity: { current: currentIdentity, settings: () => localUser()?.settings ?? null },
    screens: {
      ...chatPorts().screens,
      text: (key, values) => i18n.global.t(key, values ?? {}),
    },
    node: hasNode,
  })
}
