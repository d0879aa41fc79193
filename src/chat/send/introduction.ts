import type { AvatarRow } from '../../keys/ports'
import type { ChatContext } from '../context'
import { notBuilt } from '../not-built'

/** The own identity cannot prove that the hot key is its own. */
export class MissingDidProofError extends Error {
  override readonly name = 'MissingDidProofError'
}

/** The chat refuses the own join for good. */
export class JoinRightDeniedError extends Error {
  override readonly name = 'JoinRightDeniedError'
}

export interface IntroductionOptions {
  force?: boolean
  inviteToken?: string
  /** Older hot keys that the join is to prove as well. */
  keyProofsFor?: readonly string[]
}

export type OwnAvatar = Pick<AvatarRow, 'id' | 'did' | 'name' | 'image' | 'imageStamp' | 'language'>

/** Joins a chat as an own identity, or tells it of a changed one. */
export const sendIntroductionMessage: (
  context: ChatContext,
  avatar: OwnAvatar,
  chatId: string,
  inviterDid?: string,
  options?: IntroductionOptions & { isUpdate?: boolean },
) => Promise<void> = notBuilt

/** Joins a chat unless the identity sits there. */
export const ensureIntroduced: (
  context: ChatContext,
  avatar: OwnAvatar,
  chatId: string,
  options?: IntroductionOptions & { inviterDid?: string },
) => Promise<void> = notBuilt
