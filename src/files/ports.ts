import { definePorts } from '@/base/ports'
import type { MediaSources } from './cache/media-sources'
import type { FileService } from './service/file-service'

/** The calls that the file code makes to higher layers. */
export interface FilePorts {
  /** Returns true if a local node holds and transfers files in place of the page. */
  hasNode: (() => boolean) | null
  /** Returns the page's file service, or null until the services have started. */
  fileService: (() => FileService | null) | null
  /** Returns the way to read files from the local node, or null if none is connected. */
  nodeMedia: (() => MediaSources | null) | null
}

export const filePorts = definePorts<FilePorts>('files', {
  hasNode: null,
  fileService: null,
  nodeMedia: null,
})
