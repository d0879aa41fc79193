import { computed, shallowReactive, shallowRef, watch } from 'vue'
import { nextPaint } from '@/platform/window/next-paint'
import type { ViewerEvents, ViewerInputs, ViewerItem, ViewerSlide } from './types'

const OFFSETS = [-1, 0, 1] as const

interface ItemsDeps {
  inputs: Readonly<ViewerInputs>
  onViewed: (...payload: ViewerEvents['viewed']) => void
}

/** Follows the current item through changes of the list, and borrows the pictures around it. */
export function useItems({ inputs, onViewed }: ItemsDeps) {
  /** The id is kept rather than the index, because the list can be replaced around the item. */
  const currentId = shallowRef('')
  const indices = computed(() => new Map(inputs.images.map(({ fileId }, at) => [fileId, at])))
  const index = computed(() => indices.value.get(currentId.value) ?? 0)
  const itemAt = (offset: number): ViewerItem | undefined => inputs.images[index.value + offset]
  const current = computed(() => itemAt(0))

  function select(item: ViewerItem | undefined): void {
    if (!item || item.fileId === currentId.value) return
    currentId.value = item.fileId
    onViewed(item.fileId)
  }

  watch(
    () => inputs.isOpen && (inputs.startIndex ?? 0),
    (start) => {
      if (start !== false) select(inputs.images[start])
    },
    { immediate: true },
  )

  /** By file id. Undefined marks a file whose bytes cannot be had. */
  const urls = shallowReactive(new Map<string, string | undefined>())
  const asked = new Set<string>()

  async function resolve(fileId: string): Promise<void> {
    if (!inputs.resolveUrl || asked.has(fileId)) return
    asked.add(fileId)
    const url = await inputs.resolveUrl(fileId).catch(() => undefined)
    if (inputs.isOpen) urls.set(fileId, url)
  }

  watch(
    () => inputs.isOpen && [0, 1, -1].map((offset) => pictureIdOf(itemAt(offset))),
    async (wanted, _, onCleanup) => {
      let isCurrent = true
      onCleanup(() => (isCurrent = false))
      const [first, ...neighbours] = wanted || []
      if (first) void resolve(first)
      // Fetching the neighbours must not delay the picture.
      await nextPaint()
      for (const fileId of neighbours) if (fileId && isCurrent) void resolve(fileId)
    },
    { immediate: true },
  )

  /** Returns an empty array for a picture until its bytes have been fetched. */
  function slideAt(offset: ViewerSlide['offset']): ViewerSlide[] {
    const item = itemAt(offset)
    if (!item) return []
    const pictureId = pictureIdOf(item) ?? ''
    const borrowed = urls.get(pictureId)
    if (item.kind) return [{ item, offset, url: borrowed ?? item.poster }]
    return item.url || urls.has(pictureId) ? [{ item, offset, url: item.url ?? borrowed }] : []
  }

  /** The current item with its neighbours, however long the list is. */
  const slides = computed(() => OFFSETS.flatMap(slideAt))

  /** Whether the current picture's bytes are still being fetched. */
  const isWaiting = computed(() => {
    const { kind, url, fileId = '' } = current.value ?? {}
    return !kind && !url && inputs.resolveUrl !== undefined && !urls.has(fileId)
  })

  return {
    current,
    slides,
    isWaiting,
    hasNeighbour: (step: -1 | 1) => itemAt(step) !== undefined,
    goBy: (step: -1 | 1) => select(itemAt(step)),
  }
}

/** Returns the file whose bytes are drawn as the item's picture, if they have to be borrowed. */
function pictureIdOf(item: ViewerItem | undefined): string | undefined {
  if (item?.kind) return item.kind === 'other' ? undefined : item.posterFileId
  return item?.url ? undefined : item?.fileId
}
