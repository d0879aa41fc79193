import { computed } from 'vue'
import { localUser } from '@/account/current-user'
import {
  autoDownloadContextOf,
  type AutoDownloadRefusal,
  autoDownloadRefusalOf,
} from '@/files/auto/auto-download-decision'
import type { FileMetadataRow } from '@/storage/schema'
import { nodeFiles } from './ports'

/** Tells why this page does not download a file automatically. Behind a local node, the node decides. */
export function useDownloadRefusals() {
  const context = computed(() => autoDownloadContextOf(localUser()?.settings ?? null))
  return {
    refusalFor: (file: FileMetadataRow): AutoDownloadRefusal | undefined =>
      nodeFiles() ? undefined : autoDownloadRefusalOf(file, context.value),
  }
}
