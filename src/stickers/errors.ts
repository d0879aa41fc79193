/** The pack or sticker that was looked up does not exist. `known` lists the pack's sticker ids. */
export interface StickerLookupRefusal {
  code: 'pack-missing' | 'sticker-missing'
  known: string[]
}

export function stickerLookupRefusal(
  { code, known }: StickerLookupRefusal,
  packId: string,
  stickerId: string,
): string {
  const start = `sticker refused (${code}): `
  if (code === 'pack-missing') return `${start}pack ${packId} is absent — not installed or wiped`
  const rest = known.length ? `${known.length} in pack: ${known.join(', ')}` : 'pack is empty'
  return `${start}sticker ${stickerId} is not in pack ${packId}, ${rest}`
}

export class StickerSendRefusal extends Error {
  override readonly name = 'StickerSendRefusal'
  readonly code: StickerLookupRefusal['code']
  readonly known: readonly string[]

  constructor(refusal: StickerLookupRefusal, packId: string, stickerId: string) {
    super(stickerLookupRefusal(refusal, packId, stickerId))
    this.code = refusal.code
    this.known = refusal.known
  }
}

/** A pack cannot be installed. The text "stickers.refused." plus the code says why. */
export class PackInstallRefusal extends Error {
  override readonly name = 'PackInstallRefusal'

  constructor(
    readonly code: 'bad-invite' | 'pool-missing',
    message: string,
  ) {
    super(message)
  }
}

/** The service can publish neither a manifest nor collection records. */
export class NoPackPublishRoadError extends Error {
  override readonly name = 'NoPackPublishRoadError'
}
