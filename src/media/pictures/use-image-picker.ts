import { readonly, shallowRef } from 'vue'
import { cropSquare, loadImageFile } from '@/platform/canvas'
import { pickFile } from '../pick-file'
import { squeezeJpeg } from './squeeze-jpeg'

/** Larger squares never fit the size limits, and encoding them blocks the page for seconds. */
const LARGEST_SIDE = 1024

/** Both fields hold the same JPEG data URL. */
export interface PickedImage {
  base64: string
  preview: string
}

export function useImagePicker() {
  const picking = shallowRef(false)

  /** Lets the user pick a picture, and makes it square and small. Rejects if it is no picture. */
  async function pickImage(maxKiB = 50): Promise<PickedImage | undefined> {
    picking.value = true
    try {
      const file = await pickFile('image/*')
      if (!file) return undefined
      const image = await loadImageFile(file)
      const side = Math.min(image.width, image.height, LARGEST_SIDE)
      const url = squeezeJpeg(cropSquare(image, side), maxKiB)
      return { base64: url, preview: url }
    } finally {
      picking.value = false
    }
  }

  return { pickImage, picking: readonly(picking) }
}
