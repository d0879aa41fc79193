/*
 * Describes how a chat's read position is sent and received, as a class whose operations are
 * replaceable instance fields. Each starts out as one shared function that throws.
 */
import type { ProtocolEvent } from '../../protocol/types'
import type { ReadCursorManager } from './cursors'

export interface ReadPositionDependencies {
  sendEnvelope(event: ProtocolEvent, chatId: string): Promise<unknown>
  getCurrentDid(): string | undefined
  isEnabled?(): boolean
}

export type ReadPositionWriter = (chatId: string, key: number) => unknown

/**
 * The return type never fits every signature below. Even operations typed as promises throw at the
 * call itself, so a catch on their result would not run.
 */
const notBuilt = (): never => {
  throw new Error('[ReadPositionService] Not built yet')
}

/** Carries the own read position to the identity's other devices. */
export class ReadPositionService {
  constructor(protected readonly cursors: ReadCursorManager) {}

  init: (dependencies: ReadPositionDependencies) => void = notBuilt
  isInitialized: () => boolean = notBuilt
  setCollectionWriter: (writer?: ReadPositionWriter) => void = notBuilt
  sendPosition: (chatId: string, force?: boolean) => Promise<void> = notBuilt
  handleIncoming: (chatId: string, senderDid: string, key: number) => Promise<void> = notBuilt
  sendAndClear: (chatId: string) => Promise<void> = notBuilt
  flushAll: () => void = notBuilt
  clear: () => void = notBuilt
}
