// Wires the themes to the account, whose devices share them.

import { accountPorts } from '@/account/ports'
import { chatContract } from '@/stores/chat/chat-contract'
import { applyChosenTheme, recordedThemeKey } from '@/themes/chosen-theme'
import { themeService } from '@/themes/theme-service'
import { ThemeSync } from '@/themes/theme-sync'

const themeSync = new ThemeSync(chatContract)

accountPorts.fill({
  themes: {
    // Another device could not find a theme that has not been recorded.
    appliedId: () => (recordedThemeKey() ? themeService.currentId() : null),
    applyById: applyChosenTheme,
    // The other device may go away before it has sent the file, which then arrives later.
    pullFromSyncChat: () =>
      themeSync.pullFromSyncChat().finally(() => themeSync.keepPullingWhileThemeMissing()),
  },
})

/** Starts bringing the themes of the account's other devices here. */
export const startThemeSync = (): void => void themeSync.start()
