import { definePorts } from '@/base/ports'
import type { FileRecord } from '@/stores/files/file-record'

export interface ViewerPorts {
  /** Shows a file in the media viewer. Only audio and video may be passed before they are complete. */
  show: ((file: FileRecord) => Promise<void>) | null
}

export const viewerPorts = definePorts<ViewerPorts>('media viewer', { show: null })
