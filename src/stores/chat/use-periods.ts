import { type Ref, shallowRef, watch } from 'vue'
import type { ViewValues } from '@/client/contract/types'
import { useChatStore } from '.'
import { watchView } from './watch-view'

export type Periods = Readonly<Ref<ViewValues['periods']>>

/** Returns a chat's live membership periods. They are read only while they are needed. */
export function usePeriods(chatId: string, isNeeded = () => true): Periods {
  const { facade } = useChatStore()
  const view = shallowRef<ViewValues['periods']>({ chatId, periods: [], loaded: false })
  watch(
    isNeeded,
    (needed, _, onCleanup) => {
      if (needed)
        onCleanup(watchView(facade, 'periods', { chat: chatId }, (now) => (view.value = now)))
    },
    { immediate: true },
  )
  return view
}
