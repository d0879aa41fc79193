/*
 * Creates one media cache for the page on first use and connects it to whichever file source the
 * ports offer.
 */
import { filePorts } from '../ports'
import { MediaBlobCache } from './media-blob-cache'
import { pageMediaSources, serveStreamNeeds } from './page-media-sources'

let shared: MediaBlobCache | undefined

/** Returns the page's cache. It reads from the local node whenever there is one. */
export const getMediaBlobCache = (): MediaBlobCache => (shared ??= createPageCache())

function createPageCache(): MediaBlobCache {
  const getFiles = () => filePorts.get().fileService?.() ?? null
  const page = pageMediaSources(getFiles)
  // Looked up on each call, so a node that appears later is used without rebuilding the cache.
  const sources = () => filePorts.get().nodeMedia?.() ?? page
  serveStreamNeeds(getFiles)
  return new MediaBlobCache({
    load: (...file) => sources().load(...file),
    // A source without this method gives undefined.
    openRange: async (...file) => sources().openRange?.(...file),
    openStreamUrl: async (...file) => sources().openStreamUrl?.(...file),
    closeStream: (fileId) => sources().closeStream?.(fileId),
    isStreamLost: async (url) => sources().isStreamLost?.(url) ?? false,
  })
}
