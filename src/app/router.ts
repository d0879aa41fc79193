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
]

/** Creates the app's router. An unknown URL matches no route and shows an empty page. */
export const createAppRouter = (history: RouterHistory = createWebHistory('/')): Router =>
  createRouter({ history, routes })
