import { readonly, shallowRef } from 'vue'

const fileId = shallowRef<string>()

/** The file that the media viewer is about to show. Its bubble has a spinner meanwhile. */
export const viewerOpeningFile = {
  fileId: readonly(fileId),
  begin: (id: string): void => void (fileId.value = id),
  /** Does nothing if `id` is given and another file is being opened. */
  end(id = fileId.value): void {
    if (id === fileId.value) fileId.value = undefined
  },
}
