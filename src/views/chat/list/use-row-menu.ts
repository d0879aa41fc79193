import { computed, shallowRef } from 'vue'
import type { ChatRow } from '@/client/contract/types'
import type { Point } from '../../menus/placement'

/** The state of the chat list's context menu. The menu shows its chat's latest row. */
export function useRowMenu(chats: () => readonly ChatRow[]) {
  const target = shallowRef<{ chatId: string; position: Point }>()

  return {
    menu: computed(() => {
      const { chatId, position } = target.value ?? {}
      const chat = position && chats().find(({ id }) => id === chatId)
      return chat && { chat, position }
    }),
    openMenu: (chatId: string, position: Point): void => void (target.value = { chatId, position }),
    closeMenu: (): void => void (target.value = undefined),
  }
}
