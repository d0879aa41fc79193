import { useEventListener } from '@vueuse/core'
import { onScopeDispose } from 'vue'
import { useInterfaceLanguage } from '@/locales/language-choices'
import { messageDrag } from '@/stores/message-drag'
import { MessageSelection } from '@/stores/message-selection'
import { type SweepDeps, usePointerRangeSelection } from './use-pointer-range-selection'

const DRAG_LABEL_STYLE = `position: fixed; top: -100px; padding: 8px 16px; border-radius: 16px;
  background: var(--kiv-brand); color: var(--kiv-on-brand); font-weight: 600`

/** Lets the user sweep over a timeline's rows to select them, and drag the selected rows away. */
export function useTimelineSelection(deps: SweepDeps): void {
  const { chatId, scroller, rows } = deps
  const { t } = useInterfaceLanguage()
  const { isSweeping } = usePointerRangeSelection(deps)

  useEventListener(scroller, 'dragstart', (event) => {
    // The pressed row became draggable when the sweep selected it.
    if (isSweeping()) return event.preventDefault()
    const { target, dataTransfer } = event
    const row = target instanceof Element ? target.closest('[data-message-id][draggable]') : null
    if (!row) return
    const loaded = MessageSelection.pick(rows.value).map(({ id }) => id)
    const ids = [...new Set([...loaded, ...MessageSelection.idsIn(chatId)])]
    messageDrag.begin(dataTransfer, { chatId, ids })
    // Listen on the row itself, which may be unmounted before the drag ends.
    row.addEventListener('dragend', messageDrag.end, { once: true })
    if (dataTransfer)
      setDragLabel(dataTransfer, t('chat.selection.drag_count', { count: ids.length }))
  })

  onScopeDispose(() => {
    if (MessageSelection.isActiveFor(chatId)) MessageSelection.clear()
  })
}

function setDragLabel(transfer: DataTransfer, text: string): void {
  const label = document.body.appendChild(document.createElement('div'))
  label.textContent = text
  label.style.cssText = DRAG_LABEL_STYLE
  transfer.setDragImage(label, 12, 12)
  // The browser takes its snapshot of the label after the dragstart event.
  setTimeout(() => label.remove())
}
