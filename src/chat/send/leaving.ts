import type { ChatContext } from '../context'
import { notBuilt } from '../not-built'

export const sendLeaveEvent: (context: ChatContext, chatId: string) => Promise<void> = notBuilt

export interface HotKeyRotation {
  previousHotPublicKey: string
  newHotPublicKey: string
  coldPublicKey: string
  coldKeyProof: string
}

export interface RotationReport {
  published: string[]
  refused: { chatId: string; reason: string }[]
}

/** Tells every chat where the identity sits of its new hot key. */
export const publishHotKeyRotation: (
  context: ChatContext,
  rotation: HotKeyRotation,
) => Promise<RotationReport> = notBuilt
