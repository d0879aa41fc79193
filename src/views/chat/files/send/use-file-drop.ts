import { useEventListener } from '@vueuse/core'
import { computed, type ComputedRef, type MaybeRefOrGetter, shallowRef, toValue } from 'vue'
import { messageDrag } from '@/stores/message-drag'

/**
 * Accepts files that are dropped on `zone`, and returns whether some are being dragged over it.
 * Drops anywhere else are refused, because the browser would leave the app to show the file.
 */
export function useFileDrop(
  zone: MaybeRefOrGetter<Element | null | undefined>,
  onDrop: (files: File[]) => unknown,
): ComputedRef<boolean> {
  /** The element of the zone that the drag entered last. */
  const hovered = shallowRef<Node>()

  const targetInZone = ({ target }: DragEvent): Node | undefined =>
    target instanceof Node && toValue(zone)?.contains(target) ? target : undefined

  useEventListener(['dragenter', 'dragover'], (event) => {
    const transfer = fileTransferOf(event)
    if (!transfer) return
    hovered.value = targetInZone(event)
    if (hovered.value) transfer.dropEffect = 'copy'
    // A prevented event has been handled by another zone.
    else if (!event.defaultPrevented) transfer.dropEffect = 'none'
    event.preventDefault()
  })
  // Within the page, the next element is entered before the previous one is left.
  useEventListener('dragleave', ({ target }) => {
    if (target === hovered.value) hovered.value = undefined
  })
  useEventListener('drop', (event) => {
    const transfer = fileTransferOf(event)
    hovered.value = undefined
    if (!transfer) return
    event.preventDefault()
    if (targetInZone(event)) onDrop([...transfer.files])
  })
  // No pointer or key events fire during a drag, so one shows that the drag has ended unnoticed.
  useEventListener(['pointermove', 'keydown'], () => (hovered.value = undefined), { passive: true })

  return computed(() => hovered.value !== undefined)
}

const fileTransferOf = ({ dataTransfer }: DragEvent): DataTransfer | undefined =>
  dataTransfer?.types.includes('Files') && !messageDrag.isMessageDrag(dataTransfer)
    ? dataTransfer
    : undefined
