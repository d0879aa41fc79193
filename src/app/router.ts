import {
  createRouter,
  createWebHistory,
  type RouteLocation,
  type RouteLocationRaw,
  type Router,
  type RouterHistory,
  type RouteRecordRaw,
  stringifyQuery,
} from 'vue-router'
import { loadSettings } from '@/pages/lazy-settings'
import { nativePlatform } from '@/platform/native/native-platform'
import { settingsSectionOf } from '@/shell/navigation/rules'
import { loadToasts } from '@/shell/dialogs/toast'
import { preload } from '@/shell/lazy-component'
import { isChunkLoadError, saveStaleChunkRoute } from '@/shell/stale-chunks'
import ChatView from '@/views/chat/ChatView.vue'

export const MAIN_SCREEN_ROUTES: readonly unknown[] = ['chat', 'join-chat']

const toMainScreen = ({ query, hash }: RouteLocation): RouteLocationRaw => ({
  path: '/',
  query,
  hash,
})

const toSettings = ({ query, params }: RouteLocation): RouteLocationRaw => ({
  path: '/',
  query: { ...query, settings: settingsSectionOf(params.section) },
  hash: '',
})

const loadNetworkView = () => import('@/diagnostics/network/NetworkView.vue')
const loadLandingView = () => import('@/pages/landing/JoinLandingView.vue')

/** A native shell is the app that the landing page would offer, so it skips that page. */
const skipLanding =
  (target: (to: RouteLocation) => Exclude<RouteLocationRaw, string>) => (to: RouteLocation) =>
    !nativePlatform.isNative || { ...target(to), replace: true }

const routes: RouteRecordRaw[] = [
  { path: '/', name: 'chat', component: ChatView },
  { path: '/index.html', redirect: toMainScreen },
  {
    path: '/chat/:chatId(.*)?',
    name: 'chat-room',
    redirect(to) {
      const { chatId } = to.params
      return { path: '/', query: { ...to.query, ...(chatId && { chatId }) }, hash: to.hash }
    },
  },
  { path: '/join/:chatId(.+)', name: 'join-chat', component: ChatView },
  {
    path: '/me',
    name: 'write-me-landing',
    component: loadLandingView,
    beforeEnter: skipLanding(({ hash }) => ({ path: '/me/write', hash })),
  },
  {
    path: '/me/write',
    name: 'write-me',
    component: () => import('@/pages/landing/WriteMeView.vue'),
  },
  {
    // Also matches a link that was cut off before the chat's id, so that the page can say so.
    path: '/invite/:chatId(.*)',
    name: 'invite-landing',
    component: loadLandingView,
    beforeEnter: skipLanding(({ path, query }) => ({
      path: path.replace('/invite/', '/join/'),
      query,
    })),
  },
  { path: '/profile', name: 'profile', redirect: toSettings },
  { path: '/profile/:section', name: 'settings-section', redirect: toSettings },
  { path: '/network', name: 'network', component: loadNetworkView },
  {
    path: '/memory',
    name: 'memory',
    component: () => import('@/diagnostics/memory/MemoryView.vue'),
  },
  {
    path: '/background',
    name: 'background',
    component: () => import('@/diagnostics/background/BackgroundWorkView.vue'),
  },
  {
    path: '/downloads-queue',
    name: 'downloads-queue',
    component: () => import('@/diagnostics/downloads/DownloadsQueueView.vue'),
  },
  { path: '/:unknown(.*)', redirect: { path: '/', query: {}, hash: '' } },
]

const WARMING_DELAY_MS = 3000

/**
 * Loads some code soon after the page: the settings and an invite then open at once, and the network view
 * and messages about failures show even when the network is down. After an outage, this goes on.
 */
export function warmScreens(): void {
  const loadDialogs = () => import('./load-dialogs-ahead')
  const loadAll = () =>
    preload(loadSettings, loadLandingView, loadNetworkView, loadToasts, loadDialogs)
      .then(loadDialogs)
      .then(({ loadDialogsAhead }) => loadDialogsAhead())
      .catch(() => {})
  const warm = () => setTimeout(loadAll, WARMING_DELAY_MS)
  if (document.readyState === 'complete') warm()
  else addEventListener('load', warm, { once: true })
}

/**
 * Writes blanks as "%20". The reader of an invite takes a plus sign in its keys literally, so the
 * default "+" would change them in a redirect.
 */
const writeQuery = (query: Parameters<typeof stringifyQuery>[0] = {}): string =>
  stringifyQuery(query).replaceAll('+', '%20')

/** Creates the app's router. An unknown URL leads to the chat list. */
export function createAppRouter(history: RouterHistory = createWebHistory('/')): Router {
  const router = createRouter({ history, routes, stringifyQuery: writeQuery })
  router.onError((error, to) => {
    if (isChunkLoadError(error)) saveStaleChunkRoute(to.fullPath)
  })
  return router
}
