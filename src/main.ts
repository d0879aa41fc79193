import '@/storage/journal/install'
import '@ionic/vue/css/core.css'
import '@/styles/colours.css'
import '@/styles/base.css'
import '@/styles/buttons.css'
import '@/styles/fields.css'
import '@/styles/rows.css'
import { IonicVue } from '@ionic/vue'
import { createPinia } from 'pinia'
import { createApp } from 'vue'
import { initialize as readIdentities, isFirstVisit } from '@/account/identity/identities'
import { sleep } from '@/base/sleep'
import { nodeFacade } from '@/client/node/current-node'
import { resolveNodeFacade } from '@/client/node/resolve'
import { i18n } from '@/locales'
import App from '@/app/App.vue'
import { canAnimate } from '@/shell/animations'
import { isSideMenuOpen } from '@/shell/menus'
import { loadMessagingAfterPaint, reportMissingCode } from '@/shell/missing-code'
import { followRouter } from '@/shell/navigation'
import { installBackButton } from '@/shell/navigation/back-button'
import { keepListBelowChats } from '@/shell/navigation/list-below-chats'
import { closeOverlaysWith } from '@/shell/navigation/overlays'
import { openChatsFromUrl } from '@/shell/opening/open-chats-from-url'
import { listenForNotificationTaps } from '@/shell/notices/notification-tap'
import { installStaleChunkReload, takeStaleChunkRoute } from '@/shell/stale-chunks'
import { fillPorts } from '@/app/wiring'
import { followDeviceReset, resumeReplacement } from '@/app/device-reset'
import { createAppRouter, warmScreens } from '@/app/router'
import { runSteps } from '@/app/steps'
import { getShellBridge } from '@/platform/native/plugins'
import { prepareWindow } from '@/platform/window/prepare-window'
import { getRuntimeConfig } from '@/relay/runtime-config'
import { onThemeSnapshot, readThemeSnapshot } from '@/themes/applied-theme'

const app = createApp(App)
const router = createAppRouter()
installStaleChunkReload()
reportMissingCode()
listenForNotificationTaps()
const remoteConfig = getRuntimeConfig().configUrl && loadConfig()

void runSteps('[Start]', {
  window: prepareWindow,
  ports: fillPorts,
  // Before the database is opened, because another tab may be deleting it.
  'device reset': followDeviceReset,
  // A node holds the identity, so it must be known first. Browsers have none and go on at once.
  'local node': findNode,
  // Only a head start: App.vue loads the identities again and reports any failure.
  identities: () => void readIdentities().catch(() => {}),
  theme: followTheme,
  stores: () => app.use(createPinia()),
  kit: () => app.use(IonicVue, { mode: 'ios', hardwareBackButton: true, animated: canAnimate() }),
  history: () => keepListBelowChats(router.options.history),
  router: () => app.use(router),
  navigation: () => followRouter(router),
  'back button': () => installBackButton(isSideMenuOpen),
  overlays: () => closeOverlaysWith(router),
  texts: () => app.use(i18n),
  'head start': downloadMessaging,
  'first navigation': () => router.isReady(),
  'interrupted screen': returnToInterruptedScreen,
  // Pools and service cards are read only after this step.
  configuration: () => remoteConfig,
  newcomers: prepareWelcome,
  mount: () => app.mount('#app'),
  'account replacement': resumeReplacement,
  'chat opening': openChatsFromUrl,
  'shell player': () => getShellBridge() && takeOverShellPlayer(),
  warming: warmScreens,
})

async function findNode(): Promise<void> {
  await resolveNodeFacade()
  if (nodeFacade()) (await import('@/app/node-wiring')).wireNode()
}

async function loadConfig(): Promise<void> {
  const { loadRemoteConfig } = await import('@/shell/config/remote-config')
  await loadRemoteConfig()
}

/** Uses the time that the configuration takes. */
function downloadMessaging(): void {
  if (getRuntimeConfig().configUrl && !nodeFacade()) import('@/app/services').catch(() => {})
}

/** Briefly waits to learn whether this is a first visit, so the first paint is the welcome card. */
async function prepareWelcome(): Promise<void> {
  if (await Promise.race([isFirstVisit(), sleep(100)])) loadMessagingAfterPaint()
}

/** Opens the screen whose code was missing before the page reloaded because of a new release. */
async function returnToInterruptedScreen(): Promise<void> {
  const path = takeStaleChunkRoute()
  if (path && path !== router.currentRoute.value.fullPath) await router.replace(path)
}

/** The page begins with the default theme, so the code for others is loaded only if one is used. */
function followTheme(): void {
  if (readThemeSnapshot()) void showTheme()
  else onThemeSnapshot(showTheme)
}

async function showTheme(): Promise<void> {
  try {
    await (await import('@/themes/theme-service')).themeService.init()
  } catch (error) {
    console.error('[theme] Not applied:', error)
  }
}

async function takeOverShellPlayer(): Promise<void> {
  const [{ stopAbandonedPlayback }, { followPlayerOutput }] = await Promise.all([
    import('@/media/shell/shell-player-owner'),
    import('@/media/sound/follow-player-output'),
  ])
  stopAbandonedPlayback()
  followPlayerOutput()
}
