/*
 * Builds the chat engine of one client and wires its parts together, so that functions from many
 * modules work on one shared context. Field initialisers run first and bind those functions to the
 * instance. The constructor then stores the database, adapter, state and keys, builds the parts
 * that need them, and registers listeners last. Incoming transports enter through ingestTransport,
 * where the intake has checks for duplicates and decoding at hand, and both receive queues hand
 * their envelopes to verifyAndRouteEnvelope. The file, media, space and sticker services arrive
 * after construction through latches, so their getters can return null.
 */
import type { CollectionService } from '@/collections/service/collection-service'
import { ValueLatch } from '@/base/latch'
import type { MediaPreloader } from '@/files/auto/media-preloader'
import type { FileService } from '@/files/service/file-service'
import { SendingRows } from '@/files/service/send/sending-rows'
import type { SpaceViewSource } from '@/files/space/types'
import type { EncryptionMode, MessageView } from '@/protocol/types'
import type { WebSocketAdapter } from '@/relay/adapter'
import type { ChatDatabase } from '@/storage/database'
import type { StickerPackService } from '@/stickers/service/sticker-pack-service'
import { type Outbox, outbox as pageOutbox } from '@/storage/outbox'
import type { ChatContext, ClientKeys, PoolChats } from './chat-context'
import { ChatLocks } from './locks'
import * as assembly from './membership/assembly'
import * as channels from './membership/channels'
import {
  clearKeyRotationDebt,
  createKeyRotationSettler,
  type KeyRotationSettler,
} from './rotation/debt'
import * as devices from './devices/chat-list-sync'
import * as epochs from './rotation/epochs'
import * as gate from './membership/join-validation'
import * as keyask from './rotation/key-requests'
import { MembershipChanges } from './membership/membership-changed'
import { MembershipProcessor } from './membership/processor'
import { createCollections } from './start/collections'
import { purgeChatData } from './participation/erase-chat-data'
import { evaluateParticipation } from './participation/evaluate-participation'
import { returnCheck } from './participation/return-check'
import { type ChatPorts, chatPorts } from './ports'
import * as backlog from './receive/backlog'
import { finishBacklog } from './receive/finish-backlog'
import { decodeTransport, checkDuplicate } from './receive/decode'
import { type DecodedEnvelope, EnvelopeDispatcher, ReceiveIntake } from './receive/lanes'
import * as history from './receive/history/history'
import { onKnock } from './receive/knocks'
import * as listeners from './receive/relay-listeners'
import { Quarantine } from './receive/quarantine'
import { noteDropped } from './receive/resync-dropped'
import * as verify from './receive/verify'
import { SeatWait } from './receive/seat-wait'
import { buildTransportAndRawEvent } from './send/build-event'
import * as calls from './send/calls'
import * as creation from './send/creation'
import * as describing from './send/chat-metadata'
import * as edits from './send/edits'
import * as files from './send/files'
import * as forward from './send/forward'
import * as introduction from './send/seat/introduction'
import * as invites from './send/invites'
import * as leaving from './send/leaving'
import * as messages from './send/messages'
import * as mode from './send/encryption-mode'
import { muteViaSeat } from './send/mute'
import * as own from './send/publish'
import { publishHotKeyRotation } from './send/publish-hot-key-rotation'
import * as parked from './send/blocked-chats'
import { OwnIdentities } from './own-identities'
import { reissueJoinProof } from './send/seat/reissue-join-proof'
import * as removal from './send/removal'
import * as sealing from './send/sealing'
import { signAgain } from './send/sign-again'
import { holdSignedWithOldKey } from './receive/apply/hold-own-messages'
import { sendStickerMessage } from './send/sticker'
import { trySendMessage } from './send/try-send-message'
import { seatAnnouncer } from './send/seat/seat-announcer'
import { ReactionService } from './signals/reactions'
import { ReadReceiptService } from './signals/receipts'
import * as verdicts from './signals/promise-verdicts'
import type { ChatSpace } from './space/space'
import { followMembershipChanges } from './start/after-membership-change'
import * as connecting from './start/connecting'
import { ChatServiceStartup } from './start/chat-service-startup'
import { initialize } from './start/initialize'
import * as mailbox from './start/mailbox'
import { ChatLifecycleManager } from './start/chat-lifecycle-manager'
import { setupOutbox } from './start/setup-outbox'
import * as push from './start/push-binding'
import * as sync from './start/sync'
import type { SyncHooks } from './start/sync-hooks'
import type { HistorySync } from './start/sync-requests'
import type { ChatState } from './chat-state'

export interface ChatServiceDeps {
  db: ChatDatabase
  adapter: WebSocketAdapter
  state: ChatState
  keys: ClientKeys
  /** Defaults to the page's ports. */
  ports?: Partial<ChatPorts>
  outbox?: Outbox
}

/**
 * The messaging engine of one client. A thin facade that holds the state and delegates to functions
 * in the subfolders.
 */
export class ChatService implements ChatContext {
  /**
   * Must stay the first field. It receives a service whose db, state and keys are not assigned
   * yet, so it may only keep the reference during construction, and the fields and constructor
   * lines below rely on it being there.
   */
  readonly identities = new OwnIdentities(this)
  currentChatId = ''

  readonly db: ChatDatabase
  readonly wsAdapter: WebSocketAdapter
  readonly state: ChatState
  readonly keys: ClientKeys
  readonly outbox: Outbox
  readonly reactionService: ReactionService
  readonly readReceiptService: ReadReceiptService
  readonly membership: MembershipProcessor
  readonly membershipChanges = new MembershipChanges()
  readonly opening: ChatLifecycleManager
  /** Created when the services first start. */
  syncCoordinator: HistorySync | null = null
  /**
   * Starts as null and is not assigned in this class, so whoever reads it has to handle null.
   */
  sync: SyncHooks | null = null
  /**
   * The five latches exist from the start, while their values come later. Code can therefore hold
   * on to a latch before the service behind it has started, and the getters further down read the
   * current value each time.
   */
  readonly fileServiceReady = new ValueLatch<FileService>()
  readonly mediaPreloaderReady = new ValueLatch<MediaPreloader>()
  readonly spaceReady = new ValueLatch<ChatSpace>()
  readonly spaceViewReady = new ValueLatch<SpaceViewSource>()
  readonly stickersReady = new ValueLatch<StickerPackService>()
  readonly sendingRows = new SendingRows()
  readonly locks = new ChatLocks()
  readonly settleKeyRotation: KeyRotationSettler
  /**
   * This initialiser runs before the constructor body, when wsAdapter and the ports are still
   * unset. That is why the startup object gets callbacks and not values: each one reads the
   * service at the moment it is called. Passing this.wsAdapter directly here would pass undefined.
   */
  readonly lifetime: ChatServiceStartup = new ChatServiceStartup({
    onIdentityChanged: (listener) => void this.identities.onChanged(listener),
    initialize: () => initialize(this),
    startServices: async () => {
      // History sync and files are a large part of the engine, and the chat list does not need them.
      const load = () => import('./start/services')
      // A loadCode port may wrap the import, and it receives the loader so that it can decide when
      // to run it. Without such a port the optional call gives undefined, and the loader runs
      // directly. Importing here, and not at the top, keeps this module out of the initial load.
      const { startServices } = await (this.ports.loadCode?.(load) ?? load())
      await startServices(this)
    },
    readyPoolIds: () => this.wsAdapter.getPoolRouter().getReadyPoolIds(),
    catchUpPool: (poolId, chatIds) => connecting.catchUpPool(this, poolId, chatIds),
  })

  readonly chatEncryptionMode = new Map<string, EncryptionMode>()
  readonly blockedChats = new Map<string, string>()
  readonly backlogSweeping = new Set<string>()
  readonly backlogRerun = new Set<string>()

  readonly collections: CollectionService
  readonly quarantine: Quarantine
  readonly seatWaits: SeatWait
  readonly blobQueue: EnvelopeDispatcher
  readonly syncQueue: EnvelopeDispatcher
  readonly receiveIntake: ReceiveIntake

  /**
   * Stays undefined when the caller passes no ports, and the ports getter then falls back to the
   * page's. An empty object counts as passed, so it leads to ports that belong to this client.
   */
  readonly #ownPorts: ChatPorts | undefined
  readonly #externalCleanups: (() => void)[] = []

  constructor(parts: ChatServiceDeps) {
    const { db, adapter, state, keys, ports, outbox = pageOutbox } = parts
    this.db = db
    this.wsAdapter = adapter
    this.state = state
    this.keys = keys
    this.outbox = outbox
    // Both signal services get the caches that live in the chat state. What they record there is
    // what readers of state.reactionCache and state.receiptCache see, so they must not be given
    // caches of their own.
    this.reactionService = new ReactionService(db, state.reactionCache)
    this.readReceiptService = new ReadReceiptService(db, state.receiptCache)
    this.#ownPorts = ports && chatPorts.create(ports)
    state.eventStore.setActors(this.identities)
    this.opening = new ChatLifecycleManager({
      db,
      identities: this.identities,
      state,
      poolRouter: adapter.getPoolRouter(),
      // Ports and coordinator are passed as functions because their values can change after this
      // point. The coordinator is still null here, and a plain value would freeze that null for
      // good.
      ports: () => this.ports,
      coordinator: () => this.syncCoordinator,
    })
    const { chatKeys, hotKeyPending: pending, sources } = keys
    const { eventStore } = state
    // Shares the key manager, sources and event store with the rest of the client, so that
    // membership is processed against the same keys and events that the other parts use.
    this.membership = new MembershipProcessor({ db, sources, chatKeys, eventStore, pending })

    // The settler knows nothing of the service and reaches it through these four callbacks: it
    // reads the facts, rotates with a reason, clears the recorded debt, and can ask whether the
    // chat is still catching up on history. Its progress is kept in state.keyRotations, where
    // other holders of the state can read it.
    this.settleKeyRotation = createKeyRotationSettler(
      {
        facts: (chatId) => epochs.rotationFacts(this, chatId),
        rotate: (chatId, reason) => this.rotateChatKey(chatId, reason),
        clear: (chatId) => clearKeyRotationDebt(this.db, chatId),
        isCatchingUp: (chatId) => history.isCatchingUp(this, chatId),
      },
      state.keyRotations,
    )

    // Has to be built before seatWaits, which takes it as its store straight away. The callback
    // receives a batch of chat ids and notes the drop for each chat separately.
    this.quarantine = new Quarantine(db, (chatIds) => {
      for (const chatId of chatIds) noteDropped(this, chatId)
    })
    this.seatWaits = new SeatWait({
      store: this.quarantine,
      // A sweep of the same chat may already be running when a wait ends. The rerun option asks
      // for one more sweep after it, so that an event which the running sweep has already passed
      // is still picked up.
      sweepLog: (chatId) => this.materializeBacklog(chatId, { whenBusy: 'rerun' }),
      reroute: (held) => listeners.rerouteHeldEnvelope(this, held),
      beforeRecheck: (chatId) => this.verifier.invalidateChat(chatId),
      endWait: (id, reason) => this.quarantine.reject(id, reason),
    })

    // One function serves both queues and the intake's handleBytes, so an envelope meets the same
    // verification whichever of these ways it takes. It only unpacks the decoded envelope into the
    // four arguments and returns the result, which lets the caller wait for it.
    const judge = ({ transport, metadata, content, arrival }: DecodedEnvelope) =>
      this.verifyAndRouteEnvelope(transport, metadata, content, arrival)
    this.blobQueue = new EnvelopeDispatcher('blob', judge)
    this.syncQueue = new EnvelopeDispatcher('sync', judge)
    // The intake gets its steps as functions. Decoded envelopes leave it either through
    // handleBytes, which goes directly to verification, or through route, which lets the relay
    // listeners choose the way.
    this.receiveIntake = new ReceiveIntake({
      checkDuplicate: (transport) => checkDuplicate(this, transport),
      decode: (transport, arrival) => decodeTransport(this, transport, arrival),
      handleBytes: judge,
      route: (decoded) => listeners.routeDecodedEnvelope(this, decoded),
    })
    this.collections = createCollections(this)
    // These calls come last because each receives the whole service and may use it as soon as an
    // event arrives. At this point the constructor has assigned its last field, the collections.
    // Moving one of them up could expose parts that are still undefined.
    setupOutbox(this)
    followMembershipChanges(this)
    listeners.setupEventHandlers(this)
    listeners.setupConnectionHandler(this)
    parked.retryWhenUnblocked(this)
  }

  /**
   * Looks the page's ports up on every access and does not store them, so a later replacement of
   * the page's ports reaches a service that has none of its own.
   */
  get ports(): ChatPorts {
    return this.#ownPorts ?? chatPorts.get()
  }

  /**
   * Gives null as long as the latch has no value. Callers that cannot go on without the service
   * use whenFileService, which goes through the same latch.
   */
  get fileService(): FileService | null {
    return this.fileServiceReady.current
  }

  get mediaPreloader(): MediaPreloader | null {
    return this.mediaPreloaderReady.current
  }

  get space(): ChatSpace | null {
    return this.spaceReady.current
  }

  get stickers(): StickerPackService | null {
    return this.stickersReady.current
  }

  /**
   * Reads from keys.sources, the same object that the membership processor was given, so both
   * judge by one permission checker. The verifier below works the same way.
   */
  get permissions() {
    return this.keys.sources.permissions
  }

  get verifier() {
    return this.keys.sources.verifier
  }

  get servicesUp(): boolean {
    return this.lifetime.servicesUp
  }

  get servesCurrentIdentity(): boolean {
    return this.lifetime.servesCurrentIdentity
  }

  get poolsReadyBeforeServices(): PoolChats {
    return this.lifetime.poolsReadyBeforeServices
  }

  // ── Start-up and connection ──
  readonly initialize = () => this.lifetime.initialize()
  readonly initializeServices = (avatarId: string) => this.lifetime.initializeServices(avatarId)
  readonly whenServicesUp = () => this.lifetime.whenServicesUp()
  /**
   * A second name for the same function, not a wrapper. Fields are initialised from top to bottom,
   * so this line has to stay below initializeServices, or it would hold undefined.
   */
  readonly ensureReady = this.initializeServices
  /**
   * Private methods are installed before the fields are initialised, which is why #method can be
   * called here although it is declared at the end of the class. The results are arrow functions
   * stored on the instance, so they can be passed around as callbacks without losing the service.
   */
  readonly connect = this.#method(connecting.connect)
  readonly switchAvatar = this.#method(connecting.switchAvatar)
  readonly subscribeAndSyncChats = this.#method(connecting.subscribeAndSyncChats)
  readonly connectForSync = this.#method(sync.connectForSync)
  readonly syncChats = this.#method(sync.syncChats)
  readonly syncAllChats = this.#method(sync.syncAllChats)
  readonly disconnect = () => this.wsAdapter.disconnect()
  readonly isConnected = () => this.wsAdapter.isConnected()

  readonly startKnockInbox = this.#method(mailbox.startKnockInbox)
  readonly listenMailboxWhenPoolReady = this.#method(mailbox.listenMailboxWhenPoolReady)
  readonly onKnock = this.#method(onKnock)

  readonly setPushBinding = this.#method(push.setPushBinding)
  readonly getPushBinding = this.#method(push.getPushBinding)

  /** Subscribes to message status changes until `clearExternalHandlers` is called. */
  onMessageStatus(listener: Parameters<WebSocketAdapter['onMessageStatus']>[0]): void {
    this.#externalCleanups.push(this.wsAdapter.onMessageStatus(listener))
  }

  clearExternalHandlers(): void {
    // Taking everything out with splice before the calls leaves the list empty, so a second call
    // stops nothing twice. A listener added while the loop runs lands in the emptied list and
    // stays until the next clearing.
    for (const stop of this.#externalCleanups.splice(0)) stop()
  }

  // ── Receiving ──
  readonly ingestTransport: ReceiveIntake['admit'] = (transport, arrival) =>
    this.receiveIntake.admit(transport, arrival)
  readonly verifyAndRouteEnvelope = this.#method(verify.verifyAndRouteEnvelope)
  readonly materializeBacklog = this.#method(backlog.materializeBacklog)
  readonly finishBacklog = this.#method(finishBacklog)
  readonly materializeChunkBefore = this.#method(backlog.materializeChunkBefore)
  readonly handleSyncedEvents = this.#method(history.handleSyncedEvents)
  readonly sweepBacklogAtStart = this.#method(backlog.sweepBacklogAtStart)
  readonly receiveQueueDepth = this.#method(listeners.receiveQueueDepth)
  readonly receiveQueueLanes = this.#method(listeners.receiveQueueLanes)

  // ── Sending ──
  readonly sendMessage = this.#method(messages.sendMessage)
  readonly sendOwnMessage = this.#method(messages.sendOwnMessage)
  readonly sendMessageWithFiles = this.#method(messages.sendMessageWithFiles)
  readonly trySendMessage = this.#method(trySendMessage)
  readonly buildTransportAndRawEvent = this.#method(buildTransportAndRawEvent)
  readonly sendPendingMessage = this.#method(parked.sendPendingMessage)
  readonly resendPendingForPool = this.#method(parked.resendPendingForPool)
  readonly editMessage = this.#method(edits.editMessage)
  readonly deleteMessage = this.#method(edits.deleteMessage)
  readonly sendForwardedMessage = this.#method(forward.sendForwardedMessage)
  readonly sendStickerMessage = this.#method(sendStickerMessage)
  readonly sendCallStreamEvent = this.#method(calls.sendCallStreamEvent)
  readonly sealCallStreamEvent = this.#method(calls.sealCallStreamEvent)
  readonly sendSealedEvent = this.#method(calls.sendSealedEvent)
  readonly publishOwnEvent = this.#method(own.publishOwnEvent)
  readonly publishOwnEnvelope = this.#method(own.publishOwnEnvelope)
  /**
   * Takes the message alone, so callers cannot hand further arguments on to publishOwnEvent.
   */
  readonly sendTechnicalMessage = (message: MessageView) => this.publishOwnEvent(message)
  readonly sendFileEnvelope = this.#method(own.sendFileEnvelope)
  readonly sendReactionEnvelope = this.#method(own.sendReactionEnvelope)
  readonly sendReadReceiptEnvelope = this.#method(own.sendReadReceiptEnvelope)
  readonly sendEphemeralEnvelope = this.#method(sealing.sendEphemeralEnvelope)
  readonly sealOwnTransport = this.#method(sealing.sealOwnTransport)
  readonly signAgain = this.#method(signAgain)
  readonly holdSignedWithOldKey = this.#method(holdSignedWithOldKey)
  readonly getChatEncryptionMode = this.#method(mode.getChatEncryptionMode)
  readonly sendEncryptionMode = this.#method(mode.sendEncryptionMode)
  readonly requireChatEncryptionMode = this.#method(mode.requireChatEncryptionMode)
  readonly chatPromises = this.#method(verdicts.chatPromises)
  readonly chatSignalVerdict = this.#method(verdicts.chatSignalVerdict)

  /**
   * Works on the read cursors of the state and not on readReceiptService. A caller that also wants
   * to send a receipt calls sendSeen there as a separate step.
   */
  readonly markChatAsRead = (chatId: string) => this.state.readCursors.markChatFullyRead(chatId)

  // ── Files ──
  readonly whenFileService = () => this.fileServiceReady.when()
  readonly whenMediaPreloader = () => this.mediaPreloaderReady.when()
  readonly acceptFileSend = this.#method(files.acceptFileSend)
  readonly sendFile = this.#method(files.sendFile)
  readonly downloadFileFromChat = this.#method(files.downloadFileFromChat)

  // ── Chats and their members ──
  readonly createChatWithGenesis = this.#method(creation.createChatWithGenesis)
  readonly ensureChatExists = this.#method(creation.ensureChatExists)
  readonly sendIntroductionMessage = this.#method(introduction.sendIntroductionMessage)
  readonly ensureIntroduced = this.#method(introduction.ensureIntroduced)
  readonly seatAnnouncer = this.#method(seatAnnouncer)
  readonly announceInvitee = this.#method(invites.announceInvitee)
  readonly inviteOwnAvatar = this.#method(invites.inviteOwnAvatar)
  readonly setChatInviteMode = this.#method(invites.setChatInviteMode)
  readonly removeParticipant = this.#method(removal.removeParticipant)
  readonly sendLeaveEvent = this.#method(leaving.sendLeaveEvent)
  readonly leaveChat = this.#method(leaving.leaveChat)
  readonly checkReturn = this.#method(leaving.checkReturn)
  readonly returnToChat = this.#method(leaving.returnToChat)
  readonly reissueJoinProof = this.#method(reissueJoinProof)
  readonly muteViaSeat = this.#method(muteViaSeat)
  readonly updateChatMetadata = this.#method(describing.updateChatMetadata)
  readonly sendClassDeclaration = this.#method(describing.sendClassDeclaration)
  readonly observedEncryption = this.#method(describing.observedEncryption)
  readonly validateJoinEvent = this.#method(gate.validateJoinEvent)
  readonly auditLegacyJoins = this.#method(gate.auditLegacyJoins)
  readonly acceptByChatForm = this.#method(channels.acceptByChatForm)
  readonly ensureChatAssembled = this.#method(assembly.ensureChatAssembled)
  readonly ingestBootstrapEnvelopes = this.#method(assembly.ingestBootstrapEnvelopes)

  // ── Chat keys ──
  readonly chatKeyAsk = this.#method(keyask.chatKeyAsk)
  readonly restoreKeyEpochs = this.#method(epochs.restoreKeyEpochs)
  /**
   * Also the way back in for the settler built in the constructor, whose rotate callback calls
   * this field. A change to its arguments or to what it returns therefore affects settling as well
   * as direct callers.
   */
  readonly rotateChatKey = this.#method(removal.rotateChatKey)
  readonly publishHotKeyRotation = this.#method(publishHotKeyRotation)
  readonly settleAllKeyRotations = this.#method(connecting.settleAllKeyRotations)

  // ── The user's participation in chats, on this and other devices ──
  readonly evaluateParticipation = this.#method(evaluateParticipation)
  readonly returnCheck = this.#method(returnCheck)
  readonly purgeChat = this.#method(purgeChatData)
  readonly announceChatMembership = this.#method(devices.announceChatMembership)
  readonly dropChatMembership = this.#method(devices.dropChatMembership)

  /** Turns a function that takes the context as its first argument into a method. */
  #method<Args extends unknown[], Result>(
    work: (context: ChatContext, ...args: Args) => Result,
  ): (...args: Args) => Result {
    // Puts the service in front of the caller's arguments and returns the result untouched,
    // promises included. For example, service.rotateChatKey(chatId, reason) runs
    // removal.rotateChatKey(service, chatId, reason). The arrow function captures this, and the
    // type parameters keep the remaining arguments and the result checked.
    return (...args) => work(this, ...args)
  }
}
