import {
  createRouter,
  createWebHistory,
  type RouteLocation,
  type RouteLocationRaw,
  type Router,
  type RouterHistory,
  type RouteRecordRaw,
} from 'vue-router'
import { settingsSectionOf } from '@/shell/navigation/rules'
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
    path: '/invite/:chatId(.+)',
    name: 'invite-landing',
    redirect: ({ params, query }) => ({ name: 'join-chat', params, query }),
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
]

const WARMING_DELAY_MS = 3000

/** Loads the network view's code soon after the page, so that it opens when the network is down. */
export function warmScreens(): void {
  const warm = () => setTimeout(() => loadNetworkView().catch(() => {}), WARMING_DELAY_MS)
  if (document.readyState === 'complete') warm()
  else addEventListener('load', warm, { once: true })
}

/** Creates the app's router. An unknown URL matches no route and shows an empty page. */
export const createAppRouter = (history: RouterHistory = createWebHistory('/')): Router =>
  createRouter({ history, routes })
