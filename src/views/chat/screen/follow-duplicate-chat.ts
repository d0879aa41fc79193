import { type Ref, watch } from 'vue'
import { useRouter } from 'vue-router'
import { isPageCovered } from '@/shell/navigation/overlays'
import { ComposerDrafts as drafts } from '@/stores/drafts'
import type { MainScreenContext } from './main-screen-context'

/** Two people who ask each other join each other's chat within this time. Until then, either may be the duplicate. */
const SETTLE_MS = 1500

interface Screen extends Pick<MainScreenContext, 'rowOf'> {
  routeChat: Readonly<Ref<string | undefined>>
  store: Pick<MainScreenContext['store'], 'allChats'>
}

/** Goes on from an unused duplicate of a direct chat to the other one, with what the user has typed. */
export function followDuplicateChat({ routeChat, rowOf, store }: Screen): void {
  const router = useRouter()
  watch(
    [
      // A dialog would close, and what was chosen there be lost.
      () => (isPageCovered() ? undefined : rowOf(routeChat.value)?.duplicateOf),
      // Wait again after each key. If the user sends the text, the chat is in use, but its row tells so only later.
      () => drafts.draft(routeChat.value ?? ''),
    ],
    ([chatId], _, onCleanup) => {
      const duplicate = routeChat.value
      if (!chatId || !duplicate) return
      const timer = setTimeout(() => {
        moveDraft(duplicate, chatId)
        // The chat may lie below the settings or a page, which stay open.
        void router.replace({ query: { ...router.currentRoute.value.query, chatId } })
      }, SETTLE_MS)
      onCleanup(() => clearTimeout(timer))
    },
    { immediate: true },
  )
  // The user may have typed something in a duplicate and gone elsewhere. No list shows it any more.
  watch(
    () => store.allChats.filter(({ id, duplicateOf }) => duplicateOf && id !== routeChat.value),
    (duplicates) => {
      for (const { id, duplicateOf = '' } of duplicates) moveDraft(id, duplicateOf)
    },
    { immediate: true },
  )
}

function moveDraft(from: string, to: string): void {
  const typed = drafts.draft(from)
  if (!typed) return
  drafts.setDraft(to, [drafts.draft(to), typed].filter(Boolean).join('\n'))
  drafts.setDraft(from, '')
}
