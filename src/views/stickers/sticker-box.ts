const STICKER_BOX_PX = 200

/** Fits a sticker into the space that the timeline gives it. A missing side counts as a full one. */
export function stickerBox({ width = 0, height = 0 }: { width?: number; height?: number }) {
  const [w, h] = [width || STICKER_BOX_PX, height || STICKER_BOX_PX]
  const scale = STICKER_BOX_PX / Math.max(w, h)
  const fit = (side: number) => Math.max(1, Math.round(side * scale))
  return { width: fit(w), height: fit(h) }
}
