import { definePorts } from '@/base/ports'

/** The calls that the file code makes to higher layers. */
export interface FilePorts {
  /** Returns true if a local node holds and transfers files in place of the page. */
  hasNode: (() => boolean) | null
}

export const filePorts = definePorts<FilePorts>('files', { hasNode: null })
