import { onScopeDispose, shallowReactive, watch } from 'vue'
import { logError } from '@/base/errors'
import { ConcurrencyLimiter } from '@/base/limiter'
import { type PickedFile, pickedUrl, releasePickedUrl } from '@/files/describe/picked-file'
import { captureVideoPoster } from '@/files/describe/probes/player-probes'

/** The URLs that show a picked picture or video. They are filled in as they become ready. */
export interface Preview {
  url?: string
  poster?: string
}

/**
 * Keeps a preview for each listed picture and video, and revokes its URLs when the file leaves the
 * list. Returns the previews by file.
 */
export function usePreviews(files: () => readonly PickedFile[]): ReadonlyMap<PickedFile, Preview> {
  const previews = shallowReactive(new Map<PickedFile, Preview>())
  // Devices have few video decoders.
  const posterQueue = new ConcurrencyLimiter(1)

  function keepOnly(listed: readonly PickedFile[]): void {
    const kept = new Set(listed)
    for (const [file, preview] of previews)
      if (!kept.has(file) && previews.delete(file)) release(file, preview)
    for (const file of kept)
      if (!previews.has(file) && /^(image|video)\//.test(file.mime))
        load(file).catch(logError('[FilePreview] A preview could not be made:'))
  }

  async function load(file: PickedFile): Promise<void> {
    const preview = shallowReactive<Preview>({})
    const isListed = () => previews.get(file) === preview
    previews.set(file, preview)
    const url = (preview.url = await pickedUrl(file))
    if (!isListed()) return release(file, preview)
    if (!file.mime.startsWith('video/')) return
    const poster = await posterQueue.run(async () =>
      isListed() ? captureVideoPoster({ url, type: file.mime }) : undefined,
    )
    if (!poster || !isListed()) return
    const { cover, thumb } = poster
    preview.poster = cover ? URL.createObjectURL(cover) : `data:image/jpeg;base64,${thumb}`
  }

  watch(files, keepOnly, { immediate: true })
  onScopeDispose(() => keepOnly([]))
  return previews
}

function release(file: PickedFile, { url, poster }: Preview): void {
  if (url) releasePickedUrl(url, file)
  if (poster) URL.revokeObjectURL(poster)
}
