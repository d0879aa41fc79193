/*
 * Works out what a chat's row says about its name, picture, class and invite mode from three kinds
 * of message: the genesis, later metadata changes and invite mode changes. Each handler checks its
 * message against the confirmed genesis or the class gate, and then writes a patch, refuses, or
 * defers until more of the chat is known. The class is recomputed by classPin from the genesis and
 * the stored declarations. Names and pictures keep a clock per field and invite modes a dated
 * list, so a late message does not undo a newer one.
 */
import { isNonEmptyString } from '@/base/values'
import { CLASS_FIELDS, hasClassFields } from '@/protocol/codes'
import { verifyDidOwnership } from '@/protocol/crypto/did'
import { readName } from '@/protocol/events/event-to-message'
import { verifyKeyProofs } from '@/protocol/events/genesis'
import {
  checkClassDeclaration,
  isInviteMode,
  parseGenesisClass,
  resolveChatClass,
} from '@/protocol/trust/rules'
import type { ClassFields, MessageView, TechnicalData } from '@/protocol/types'
import type { AccessChange, FieldClock } from '@/storage/schema'
import { classGate } from './chat-class'
import {
  ACCEPTED,
  type ChatPatch,
  defer,
  type MembershipContext,
  type MembershipHandler,
  type MembershipVerdict,
  refuse,
} from './membership-context'
import { seatTimeOf } from './seats'

// ── Genesis ──

/**
 * Sets the chat's name and class from its genesis. The creator's seat is opened by their join
 * event, not here.
 */
export const handleGenesis: MembershipHandler = async (context, message) => {
  const { chatId, senderAvatarId, createdAt: foundedAt, technicalData: data } = message
  const creatorDid = data?.avatarDid || senderAvatarId
  if (data) {
    const genesis = await context.facts.genesisEvent(chatId)
    if (!genesis) return defer('genesis_unconfirmed')
    const compared: [unknown, unknown][] = [
      [genesis.S, creatorDid],
      [readName(genesis.cn), readName(data.chatName)],
      [genesis.ca, data.chatAvatar],
      [genesis.ct, data.chatType],
      [genesis.em, data.encryptionMode],
      [genesis.im, data.inviteMode],
      [genesis.td, data.targetDid],
      [genesis.pk, data.hotPublicKey],
      [genesis.bv, data.bindingVersion],
    ]
    // A missing value and an empty one count as equal, so an omitted field matches '' but not
    // 'basic'.
    if (compared.some(([confirmed, claimed]) => (confirmed ?? '') !== (claimed ?? ''))) {
      console.warn(
        `[MembershipEngine] Genesis event of ${chatId} differs from the confirmed genesis: отвергнут`,
      )
      return refuse('genesis_mismatch')
    }

    const { chatType: ct, encryptionMode: em, inviteMode: im, targetDid: td } = data
    const cls = { ct, em, im, td }
    const declared = parseGenesisClass(cls)
    // A class with a field missing is let through, because a later declaration may supply it. Any
    // other failure refuses the whole genesis before its name or creator is written.
    if (!declared.ok && !declared.reason.endsWith('_missing')) {
      console.warn(
        `[MembershipEngine] Genesis of ${chatId} declares no valid chat class (${declared.reason}): чат остаётся неизвестного класса`,
      )
      return refuse(declared.reason)
    }
    await context.storage.updateChatMetadata(chatId, {
      foundedAt,
      ...(await namesFrom(context, chatId, data)),
      ...(creatorDid && { creatorDid }),
      ...(td && { targetDid: td }),
      ...(await classPin(context, chatId, cls)),
    })
  }
  console.log(
    `[MembershipEngine] Processed GENESIS for chat ${chatId}, creator claimed: ${creatorDid} (seat comes from their J)`,
  )
  return ACCEPTED
}

/** Returns the genesis's name and picture, omitting any that a later change has replaced. */
async function namesFrom(
  { storage }: MembershipContext,
  chatId: string,
  { chatName, chatAvatar, chatPictureFile }: TechnicalData,
): Promise<ChatPatch> {
  // The genesis writes no clock, so a clock on a field means that rename has set it. The genesis's
  // value then gives way whatever its date, also when the genesis is processed again.
  const clock = await storage.getChatMetadataClock(chatId)
  return {
    ...(chatName && !clock?.name && { name: chatName }),
    ...(chatAvatar !== undefined && !clock?.avatar && { avatar: chatAvatar }),
    ...(chatPictureFile !== undefined && !clock?.pictureFile && { pictureFile: chatPictureFile }),
  }
}

/**
 * Computes the class fields of the chat's row from the genesis and the declarations received so
 * far.
 */
export async function classPin(
  { storage }: MembershipContext,
  chatId: string,
  genesis: ClassFields,
): Promise<ChatPatch> {
  const declarations = await storage.getClassDeclarations(chatId)
  const cls = resolveChatClass(genesis, declarations)
  if (!cls.ok && cls.reason === 'declaration_conflict') {
    console.warn(`[MembershipEngine] Class declarations of ${chatId} conflict: класс снят`)
    // The keys are present with undefined values, so the patch is not empty and clears what an
    // earlier declaration had set.
    return { type: undefined, encryptionMode: undefined, inviteMode: undefined }
  }
  if (!cls.ok) {
    console.warn(`[MembershipEngine] Chat ${chatId} awaits class declaration (${cls.reason})`)
    // An empty patch leaves the row as it is until a declaration completes the class.
    return {}
  }

  const { form, encryption, invite } = cls.declaration
  // A target in the genesis takes precedence and is written by handleGenesis itself; otherwise the
  // first declaration with a non-empty td supplies it.
  const target = genesis.td ? undefined : declarations.map(({ td }) => td).find(isNonEmptyString)
  // Don't overwrite an invite mode that was set by an access change event.
  const isInviteChanged = (await storage.getAccessChanges(chatId)).length > 0
  return {
    type: form,
    encryptionMode: encryption,
    ...(target && { targetDid: target }),
    ...(!isInviteChanged && { inviteMode: invite }),
  }
}

// ── Chat metadata: a new name or picture, or class fields that the genesis omitted ──

export const handleChatMetadata: MembershipHandler = async (context, message) => {
  const { chatId, senderAvatarId, technicalData: data = {} } = message
  const actor = data.avatarDid || senderAvatarId
  const genesis = await context.facts.genesisEvent(chatId)
  if (!genesis?.S) return defer('genesis_unknown')
  if (actor !== genesis.S) {
    console.warn(`[MembershipEngine] Rejecting CM from non-creator ${actor} in ${chatId}`)
    return refuse('not_creator')
  }
  // Key proofs alone also make the message a declaration, so they go through the same proof checks
  // in declareClass.
  const declares = hasClassFields(data.classFields ?? {}) || data.keyProofs !== undefined
  return declares ? declareClass(context, chatId, genesis, data) : rename(context, message, data)
}

/**
 * Nothing is written until the proofs and the class rules have passed. Failures are refused and
 * not deferred, as the genesis they are judged by is already known.
 */
async function declareClass(
  context: MembershipContext,
  chatId: string,
  genesis: { S: string } & ClassFields,
  { chatName, chatAvatar, didProof, hotPublicKey, keyProofs, classFields = {} }: TechnicalData,
): Promise<MembershipVerdict> {
  if (chatName !== undefined || chatAvatar !== undefined) return refuse('declaration_mixed')
  if (!didProof) return refuse('did_proof_missing')
  if (!hotPublicKey || !(await verifyDidOwnership(genesis.S, hotPublicKey, didProof)))
    return refuse('did_proof_invalid')
  // This key is used for the key proofs only after the proof that carries it was verified for the
  // creator's DID, so the order of the two checks matters.
  const { coldPublicKey } = didProof
  if (keyProofs !== undefined && !(await verifyKeyProofs(genesis.S, coldPublicKey, keyProofs)))
    return refuse('key_proofs_invalid')
  // Key proofs need no write here: they are read from the log.
  if (!hasClassFields(classFields)) return ACCEPTED

  const { ct, em, im, td } = genesis
  const founding = { ct, em, im, td }
  const checked = checkClassDeclaration(founding, classFields)
  if (!checked.ok) {
    console.warn(`[MembershipEngine] Rejecting class declaration in ${chatId}: ${checked.reason}`)
    return refuse(checked.reason)
  }

  const { storage } = context
  // Copying in the order of CLASS_FIELDS and dropping empty fields gives equal declarations equal
  // JSON. { im, ct } and { ct, im } both end up as the same text, and the second is not stored
  // again.
  const declaration: ClassFields = {}
  for (const field of CLASS_FIELDS)
    if (isNonEmptyString(classFields[field])) declaration[field] = classFields[field]
  const text = JSON.stringify(declaration)
  const stored = await storage.getClassDeclarations(chatId)
  if (!stored.some((each) => JSON.stringify(each) === text))
    await storage.addClassDeclaration(chatId, declaration)
  // classPin reads the declarations from storage, so this must follow the write above. It runs for
  // a repeated declaration too, which fills in the row if an earlier run stopped between the two
  // writes.
  const pin = await classPin(context, chatId, founding)
  if (Object.keys(pin).length) await storage.updateChatMetadata(chatId, pin)
  return ACCEPTED
}

/**
 * Judges each field by its own clock, so one message may win for the name and lose for the
 * picture. A message that loses everywhere is accepted without a write, as handing it in again
 * would change nothing.
 */
async function rename(
  { storage }: MembershipContext,
  { chatId, id }: MessageView,
  { changedAt, chatName, chatAvatar, chatPictureFile }: TechnicalData,
): Promise<MembershipVerdict> {
  if (typeof changedAt !== 'number') return refuse('cat_missing')
  const clock: FieldClock = { ts: changedAt, id }
  const stored = (await storage.getChatMetadataClock(chatId)) ?? {}
  const patch: ChatPatch = {
    ...(chatName && isNewer(clock, stored.name) && { name: chatName, nameClock: clock }),
    // An empty string removes the current picture.
    ...(chatAvatar !== undefined &&
      isNewer(clock, stored.avatar) && { avatar: chatAvatar, avatarClock: clock }),
    ...(chatPictureFile !== undefined &&
      isNewer(clock, stored.pictureFile) && {
        pictureFile: chatPictureFile,
        pictureFileClock: clock,
      }),
  }
  if (Object.keys(patch).length) await storage.updateChatMetadata(chatId, patch)
  return ACCEPTED
}

/**
 * The id breaks ties, so the order of arrival does not matter. Against a stored ts 100 and id 'b',
 * ts 100 with 'c' wins and with 'a' loses; 'b' itself is not newer, so a repeat writes nothing.
 */
const isNewer = (clock: FieldClock, stored: FieldClock | undefined): boolean =>
  !stored || clock.ts > stored.ts || (clock.ts === stored.ts && clock.id > stored.id)

// ── Invite mode changes ──

export const handleAccessChange: MembershipHandler = async (context, message) => {
  const { storage } = context
  const { chatId, senderAvatarId, technicalData: data = {} } = message
  const { inviteMode } = data
  if (!isInviteMode(inviteMode)) return refuse('missing inviteMode')

  const gate = await classGate(context, chatId)
  if (!gate.ok) {
    console.log(`[MembershipEngine] AC for ${chatId} not applied: ${gate.refusal.reason}`)
    return gate.refusal
  }
  if (!gate.facts.S) return defer('genesis_unknown')
  if (gate.declaration.encryption !== 'basic') {
    console.warn(`[MembershipEngine] Rejecting AC for ${chatId}: chat class is immutable`)
    return refuse('class_immutable')
  }
  if (senderAvatarId !== gate.facts.S) {
    console.warn(`[MembershipEngine] Rejecting AC from non-creator ${senderAvatarId} in ${chatId}`)
    return refuse('not_creator')
  }

  // Use the relays' clock, by which joins are dated too. If the creator's own clock is slow, joins
  // from before the chat was closed would seem to come after that.
  const at = seatTimeOf(message).getTime()
  const change = { mode: inviteMode, at, isBound: Boolean(data.bound) }
  const changes = await storage.getAccessChanges(chatId)
  // A change whose timestamp is signed replaces all those whose is not.
  if (!change.isBound && changes.some(({ isBound }) => isBound)) return ACCEPTED
  // Changes of the other kind are dropped here, so the first bound change clears every unbound one
  // from the list.
  const accessChanges = addAccessChange(
    changes.filter(({ isBound }) => isBound === change.isBound),
    change,
  )
  // The newest change decides, which need not be this one: if "open" at 200 is stored and "closed"
  // arrives with 100, the list ends in "open" and the mode stays open.
  const { mode } = accessChanges.at(-1) ?? change
  await storage.updateChatMetadata(chatId, { accessChanges, inviteMode: mode })
  console.log(`[MembershipEngine] Invite mode for ${chatId} → ${mode}`)
  return ACCEPTED
}

/** Keeps the chat's row small if somebody changes the invite mode again and again. */
const MAX_ACCESS_CHANGES = 100

/** Returns the changes in order of time. At the same time, "closed" comes after "open" and so wins. */
export const addAccessChange = (
  changes: readonly AccessChange[],
  change: AccessChange,
): AccessChange[] =>
  [...changes.filter(({ at, mode }) => at !== change.at || mode !== change.mode), change]
    .sort((a, b) => a.at - b.at || Number(a.mode === 'closed') - Number(b.mode === 'closed'))
    .slice(-MAX_ACCESS_CHANGES)
