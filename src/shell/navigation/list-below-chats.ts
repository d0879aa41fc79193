import type { RouterHistory } from 'vue-router'
import { isWideWindow } from '../menus'
import { readLocation } from './rules'

/**
 * Keeps the chat list directly below the open chat in the browser's history, for as long as the list
 * is not beside the chat. So Back leads from any chat to the list, and from there out of the app.
 */
export function keepListBelowChats(history: RouterHistory): void {
  const push = history.push.bind(history)
  const replace = history.replace.bind(history)

  history.push = (to, data) => {
    const isOtherChat = to !== history.location && isChat(to) && isChat(history.location)
    if (isOtherChat && !isWideWindow()) replace(to, data)
    else push(to, data)
  }
  history.replace = (to, data) => {
    if (history.state.back || !isChat(to) || isWideWindow()) return replace(to, data)
    replace('/')
    push(to, data)
  }
}

function isChat(address: string): boolean {
  const { pathname: path, searchParams, hash } = new URL(address, location.origin)
  return (
    readLocation({ path, query: Object.fromEntries(searchParams), hash }).screen.kind === 'chat'
  )
}
