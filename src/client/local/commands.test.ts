import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { ChatPromiseRefusal } from '@/chat/membership/chat-promises'
import { DownloadStalledError } from '@/files/transfer/errors'
import { ExpiredInviteError, ForeignPersonalInviteError } from '@/invites/errors'
import { PoolSlugTakenError } from '@/relay/pool-registry'
import { ChatDatabase } from '@/storage/database'
import { CONTRACT_COMMANDS } from '../contract/tables'
import type { CommandName, RefusalCode } from '../contract/types'
import { LocalClient } from './local-client'
import type { CommandBackends } from './backends/command-backends'
import type { LocalClientDeps } from './local-client-deps'

const db = new ChatDatabase()
const SELF = { id: 'did:anna', name: 'Anna' }
const blob = new Blob(['tea'])
const file = (part?: object, kind = 'blob') => ({
  name: 'tea.txt',
  mime: 'text/plain',
  size: 3,
  bytes: { kind, blob },
  ...(part && { part }),
})

/** Mocks of the page's services that record their calls. */
function services() {
  const commands = {
    send: vi.fn(async () => 'm1'),
    editMessage: vi.fn(async () => {}),
    deleteMessage: vi.fn(async () => {}),
    forwardMessage: vi.fn(async () => 'm2'),
    addReaction: vi.fn(async () => {}),
    removeReaction: vi.fn(async () => {}),
    sendReceipts: vi.fn(async () => {}),
    announceActivity: vi.fn(async () => {}),
    markRead: vi.fn(async () => 7),
    pinChat: vi.fn(async () => {}),
    muteChat: vi.fn(async () => {}),
    updateChatMeta: vi.fn(async () => {}),
    setInviteMode: vi.fn(async () => {}),
    rotateChatKey: vi.fn(async () => 3),
    setChatRetention: vi.fn(async () => {}),
    leave: vi.fn(async () => {}),
    returnTo: vi.fn<CommandBackends['returnTo']>(async () => 'done'),
    purge: vi.fn<CommandBackends['purge']>(async () => 'done'),
    materialize: vi.fn(async () => 12),
    createChat: vi.fn(async () => 'dev:new'),
    joinChat: vi.fn(async () => 'dev:joined'),
    createInvite: vi.fn(async () => 'https://kiv.test/#invite'),
    describeInvite: vi.fn(async () => ({
      personal: true,
      needsPassword: false,
      carriesKeys: true,
    })),
    grantSeat: vi.fn(async () => {}),
    removeMember: vi.fn(async () => {}),
    blockAdd: vi.fn(async () => {}),
    blockRemove: vi.fn(async () => {}),
    sendFiles: vi.fn(async () => ['f1']),
    editFileInfo: vi.fn(async () => {}),
    deleteFile: vi.fn(async () => {}),
    downloadFile: vi.fn(async () => {}),
    declareCollection: vi.fn(async () => {}),
    writeCollection: vi.fn(async () => {}),
    addPool: vi.fn(async () => 'p1'),
    updatePool: vi.fn(async () => 'p2'),
    removePool: vi.fn(async () => {}),
    poolKey: vi.fn(async () => 'secret'),
    startCall: vi.fn(async () => {}),
    acceptCall: vi.fn(async () => {}),
    declineCall: vi.fn(async () => {}),
    leaveCall: vi.fn(async () => {}),
    muteCall: vi.fn(async () => {}),
    rotateProfileKey: vi.fn(async () => ({ published: ['dev:1'], refused: [] })),
    exportAccount: vi.fn(async () => ({ file: 'account' })),
  } satisfies CommandBackends
  const onChanged = () => () => {}
  const profile = {
    self: vi.fn((): typeof SELF | null => null),
    create: vi.fn(async () => SELF),
    setImage: vi.fn(async () => SELF),
    setLang: vi.fn(async () => SELF),
    setName: vi.fn(async () => SELF),
    syncEnabled: () => true,
    setSyncEnabled: vi.fn(async () => {}),
    storageChat: async () => '',
    onChanged,
  }
  const slice = vi.fn(async () => ({ text: 'чай\n', bytes: 7, lines: 1, first: 60_000 }))
  return {
    commands,
    profile,
    chats: { db, localUserId: () => undefined, myDid: () => undefined },
    timeline: { db },
    space: {
      usage: async () => ({ usedBytes: 0 }),
      clear: vi.fn(async () => 5),
      reclaim: vi.fn(async () => ({ freedBytes: 5, shortBytes: 2 })),
    },
    search: { search: vi.fn(async () => ({ hits: [], total: 0, truncated: false, perChat: {} })) },
    knocks: {
      peek: () => [],
      refresh() {},
      onChanged,
      accept: vi.fn(async () => 'dev:direct'),
      decline: vi.fn(async () => {}),
      send: vi.fn(async () => 'dev:direct'),
    },
    buddy: { request: vi.fn(async () => 'dev:storage') },
    account: {
      import: vi.fn(async () => ({ ok: true as const, value: { did: 'd', name: 'n', chats: 1 } })),
    },
    journal: { note: vi.fn(), slice, limit: 100 },
  } satisfies LocalClientDeps
}

let deps: ReturnType<typeof services>
const ask = (name: string, params?: unknown, record: LocalClientDeps = deps) =>
  new LocalClient(record).command(name as CommandName, params as never)

beforeEach(async () => {
  deps = services()
  await db.chats.put({ id: 'c' } as never)
  await db.messagesView.bulkPut([
    { id: 'later', chatId: 'c', fileRefs: ['f'], ts: 3, createdAt: new Date(3) },
    { id: 'first', chatId: 'c', fileRefs: ['e', 'f'], ts: 2, createdAt: new Date(2) },
    { id: 'gone', chatId: 'c', fileRefs: ['f'], ts: 1, createdAt: new Date(1), isDeleted: true },
    { id: 'other', chatId: 'd', fileRefs: ['f', 'g'], ts: 1, createdAt: new Date(1) },
  ] as never[])
})
afterEach(() => vi.useRealTimers())

/**
 * The expected result: a "bad-params" message, another refusal as `[code, message]`, or the value.
 */
type Outcome = string | [RefusalCode, string] | object

const NO_FOLDERS: Outcome = [
  'unsupported',
  'В этом окне связки папок держит сама страница, командами узла они не правятся',
]
const NO_QUEUE: Outcome = ['unsupported', 'В этом окне очередь воспроизведения ведёт сама страница']
const chat = { chat: 'c' }
const message = { chat: 'c', message: 'm' }
const attached = { chat: 'c', file: 'f' }

/** When several parameters are invalid, the refusal reports the first. */
const CASES: [CommandName, object, Outcome][] = [
  ['send', { text: '' }, 'Нет чата'],
  ['send', { ...chat, text: '   ' }, 'Пустое сообщение'],
  ['send', { ...chat, text: 'tea', replyTo: undefined }, { messageId: 'm1' }],
  ['message.edit', {}, 'Нет чата'],
  ['message.edit', chat, 'Нет сообщения'],
  ['message.edit', { ...message, text: '' }, {}],
  ['message.delete', {}, 'Нет чата'],
  ['message.delete', chat, 'Нет сообщения'],
  ['message.delete', message, {}],
  ['message.forward', {}, 'Нет чата'],
  ['message.forward', chat, 'Нет сообщения'],
  ['message.forward', message, 'Нет чата-получателя'],
  ['message.forward', { ...message, to: 'd' }, { messageId: 'm2' }],
  ['reaction.add', {}, 'Нет чата'],
  ['reaction.add', chat, 'Нет сообщения'],
  ['reaction.add', message, 'Нет эмодзи'],
  ['reaction.add', { ...message, emoji: '🦊' }, {}],
  ['reaction.remove', message, 'Нет эмодзи'],
  ['reaction.remove', { ...message, emoji: '🦊' }, {}],
  ['receipt.send', { messages: [] }, 'Нет чата'],
  ['receipt.send', { ...chat, messages: ['', ''] }, 'Нечего подтверждать'],
  ['receipt.send', { ...chat, messages: ['m', ''] }, {}],
  ['activity.announce', { on: 1 }, 'Нет чата'],
  ['activity.announce', { ...chat, on: 1 }, 'Нет признака занятости'],
  ['activity.announce', { ...chat, kind: 'typing', on: 1 }, 'Нужно true или false'],
  ['activity.announce', { ...chat, kind: 'typing', on: false }, {}],

  ['chat.read', {}, 'Нет чата'],
  ['chat.read', { ...chat, until: 0 }, 'Нет места в ленте'],
  ['chat.read', { ...chat, until: 9 }, { readAt: 7 }],
  ['chat.pin', {}, 'Нет чата'],
  ['chat.pin', { ...chat, pinned: 'yes' }, 'Нужно true или false'],
  ['chat.pin', { ...chat, pinned: false }, { isPinned: false }],
  ['chat.mute', {}, 'Нет чата'],
  ['chat.mute', chat, 'Нужен момент окончания в мс epoch; 0 — снять'],
  ['chat.mute', { ...chat, until: 0 }, { mutedUntil: 0 }],
  ['chat.meta', {}, 'Нет чата'],
  ['chat.meta', { ...chat, pictureFile: 'f' }, 'Нечего править: ни имени, ни картинки'],
  ['chat.meta', { ...chat, title: '' }, 'Пустое имя чата: «убрать название» действия нет'],
  ['chat.meta', { ...chat, title: '', avatar: 'x' }, {}],
  ['chat.access', {}, 'Нет чата'],
  ['chat.access', { ...chat, invite: 'ajar' }, 'Неизвестный режим приглашений'],
  ['chat.access', { ...chat, invite: 'closed' }, { invite: 'closed' }],
  ['chat.key.rotate', {}, 'Нет чата'],
  ['chat.key.rotate', chat, { version: 3 }],
  ['chat.retention', { days: 1 }, 'Нет чата'],
  ['chat.retention', { ...chat, days: 0 }, 'Нужно forever, days, horizonDays или clear'],
  ['chat.retention', { ...chat, horizonDays: -1 }, 'horizonDays: отрицательного срока не бывает'],
  [
    'chat.retention',
    { ...chat, days: 30, horizonDays: 7 },
    ['rule-conflict', 'правило спорит с собой: потолок хранения меньше пола вытеснения'],
  ],
  ['chat.retention', { ...chat, days: 7, horizonDays: 30 }, { days: 7, horizonDays: 30 }],
  ['chat.retention', { ...chat, forever: true, days: 7 }, { forever: true }],
  ['chat.retention', { ...chat, horizonDays: 0 }, {}],
  ['chat.retention', { ...chat, horizonDays: 5 }, { horizonDays: 5 }],
  ['chat.retention', { ...chat, clear: true, days: 7 }, {}],
  ['chat.leave', {}, 'Нет чата'],
  ['chat.leave', chat, {}],
  ['chat.return', {}, 'Нет чата'],
  ['chat.return', chat, {}],
  ['chat.purge', {}, 'Нет чата'],
  ['chat.purge', chat, {}],
  ['timeline.materialize', { limit: 3 }, 'Нужен чат'],
  ['timeline.materialize', { ...chat, limit: 0 }, 'Нужно число строк больше нуля'],
  ['timeline.materialize', { ...chat, limit: 50 }, { rows: 12 }],
  [
    'history.fetch',
    chat,
    ['unsupported', 'В этом окне историю догоняет своя сверка, просить её нечем'],
  ],

  ['chat.create', {}, 'Нет имени чата'],
  ['chat.create', { name: 'Tea' }, 'Нет пула'],
  ['chat.create', { name: 'Tea', poolSlug: 'dev' }, 'Нет аватара'],
  [
    'chat.create',
    { name: 'Tea', poolSlug: 'dev', creatorAvatarId: 'a', encryptionMode: 'basic' },
    'basic-чат обязан назвать режим приглашений',
  ],
  [
    'chat.create',
    { name: 'Tea', poolSlug: 'dev', creatorAvatarId: 'a', readReceipts: 1, reactions: 1 },
    'readReceipts — признак да/нет',
  ],
  [
    'chat.create',
    { name: 'Tea', poolSlug: 'dev', creatorAvatarId: 'a', reactions: null },
    'reactions — признак да/нет',
  ],
  ['chat.create', { name: 'Tea', poolSlug: 'dev', creatorAvatarId: 'a' }, { chatId: 'dev:new' }],
  [
    'chat.join',
    { link: '', from: {} },
    [
      'unsupported',
      'Вступление по объявлению события — дорога узла: в окне приглашение приходит в самом событии',
    ],
  ],
  ['chat.join', { link: ' ', from: undefined }, 'Нет ссылки'],
  ['chat.join', { link: 'l' }, 'Нет аватара'],
  ['chat.join', { link: 'l', avatarId: 'a' }, { chatId: 'dev:joined' }],
  ['invite.create', {}, 'Нет чата'],
  ['invite.create', chat, { url: 'https://kiv.test/#invite' }],
  ['invite.describe', {}, 'Нет ссылки'],
  ['invite.describe', { link: 'l' }, { personal: true, needsPassword: false, carriesKeys: true }],
  ['member.grant', {}, 'Нет чата'],
  ['member.grant', chat, 'Нет участника'],
  ['member.grant', { ...chat, did: 'd', role: '' }, { ...chat, did: 'd', role: 'member' }],
  ['member.remove', {}, 'Нет чата'],
  ['member.remove', chat, 'Не назван участник'],
  ['member.remove', { ...chat, did: 'd' }, { ...chat, did: 'd' }],
  ['keeper.invite', chat, ['unsupported', 'Хранителя приглашает узел: окно зовёт свою дорогу']],
  ['buddy.request', {}, { chat: 'dev:storage' }],
  ['block.add', {}, 'Нет чата и нет человека'],
  ['block.add', { ...chat, did: 'd' }, 'chat и did вместе — непонятно, что блокировать'],
  ['block.add', { did: 'd' }, {}],
  ['block.remove', {}, 'Нет чата и нет человека'],
  ['block.remove', { ...chat, did: 'd' }, 'chat и did вместе — непонятно, что снимать'],
  ['block.remove', chat, {}],
  ['knock.send', {}, 'Некому стучаться'],
  ['knock.send', { to: 'd' }, { chat: 'dev:direct' }],
  ['knock.accept', {}, 'Нет стука'],
  ['knock.accept', { id: 'k' }, { chat: 'dev:direct' }],
  ['knock.decline', {}, 'Нет стука'],
  ['knock.decline', { id: 'k' }, {}],

  ['search.messages', { query: ' ' }, 'Пустой запрос'],
  ['search.messages', { query: 'tea' }, { hits: [], total: 0, truncated: false, perChat: {} }],
  ['space.clear', {}, 'Область очистки называется одна: всё, чат или вид файла'],
  [
    'space.clear',
    { all: true, kind: 'audio' },
    'Область очистки называется одна: всё, чат или вид файла',
  ],
  ['space.clear', { kind: 'audio' }, { freedBytes: 5 }],
  ['space.reclaim', { bytes: 0 }, 'Не названо, сколько освободить'],
  ['space.reclaim', { bytes: 9 }, { freedBytes: 5, shortBytes: 2 }],

  ['file.send', {}, 'Нет чата'],
  ['file.send', { ...chat, attachments: [] }, 'Нечего отправлять'],
  [
    'file.send',
    { ...chat, attachments: [file(), file({ ofIndex: 1 }, 'path')] },
    'Окно читает только блоб, а не path',
  ],
  [
    'file.send',
    { ...chat, attachments: [file()], artwork: file(undefined, 'staged') },
    'Окно читает только блоб, а не staged',
  ],
  ...[
    [file(), file({ ofIndex: 1 })],
    [file(), file({ ofIndex: -1 })],
    [file(), file({ ofIndex: 0.5 })],
    [file(), file({ ofIndex: 0, of: 'f' })],
    [file({ of: 'f' }), file({ ofIndex: 0 })],
  ].map((attachments): (typeof CASES)[number] => [
    'file.send',
    { ...chat, attachments },
    'Часть 1 ссылается не на обычное вложение раньше неё',
  ]),
  ['file.send', { chat: 'nowhere', attachments: [file()] }, ['not-found', 'Такого чата нет']],
  ['file.send', { ...chat, attachments: [file(), file({ ofIndex: 0 })] }, { fileIds: ['f1'] }],
  ['file.message', {}, 'Нет чата'],
  ['file.message', chat, 'Нет файла'],
  [
    'file.message',
    { ...chat, file: 'g' },
    ['not-found', 'Ни одно сообщение не ссылается на вложение'],
  ],
  ['file.message', attached, { messageId: 'first' }],
  ['file.info', {}, 'Нет чата'],
  ['file.info', chat, 'Нет файла'],
  ['file.info', attached, 'Нет описи'],
  ['file.info', { ...attached, info: [] }, { fileId: 'f' }],
  ['file.delete', chat, 'Нет файла'],
  ['file.delete', attached, { fileId: 'f' }],
  ['file.download', chat, 'Нет файла'],
  ['file.download', attached, {}],
  [
    'file.sendInPlace',
    {},
    ['unsupported', 'В этом окне файл на месте не отдаётся: описи мест держать негде'],
  ],
  [
    'file.hashAt',
    {},
    ['unsupported', 'В этом окне хеш файла по пути не считается: файла на диске у окна нет'],
  ],
  [
    'media.describeAt',
    { path: '/tea' },
    ['unsupported', 'В этом окне файл по пути не описывается: файла на диске у окна нет'],
  ],
  [
    'media.describeAt',
    attached,
    ['unsupported', 'В этом окне состав вложения не разбирается: контейнер читает узел'],
  ],
  ['file.open', {}, ['unsupported', 'Окно отдаёт байты своим кэшем, а не адресом с билетом']],
  ['upload.begin', {}, ['unsupported', 'Окно держит байты само: принимать их у себя незачем']],

  [
    'autodownload.set',
    {},
    [
      'unsupported',
      'В этом окне настройки автозагрузки применяет сама страница, передавать их некому',
    ],
  ],
  ['device.front', {}, ['unsupported', 'В этом окне на присутствие отвечает сама страница']],
  [
    'guard.background',
    {},
    ['unsupported', 'Страница всегда на прямой подписке: охраны сторожем у неё нет'],
  ],
  ['folder.link', {}, NO_FOLDERS],
  ['folder.update', {}, NO_FOLDERS],
  ['folder.unlink', {}, NO_FOLDERS],
  ['folder.run', {}, NO_FOLDERS],
  ['queue.start', {}, NO_QUEUE],
  ['queue.next', {}, NO_QUEUE],
  ['queue.at', {}, NO_QUEUE],
  ['queue.mode', {}, NO_QUEUE],
  ['queue.stop', {}, NO_QUEUE],

  ['collection.declare', {}, 'Нет чата'],
  ['collection.declare', chat, 'Нет имени коллекции'],
  ['collection.declare', { ...chat, name: 'x.pl.1' }, 'Нет описания коллекции'],
  ['collection.declare', { ...chat, name: 'x.pl.1', delete: true }, { declarationId: '' }],
  ['collection.write', {}, 'Нет чата'],
  ['collection.write', chat, 'Нет имени коллекции'],
  ['collection.write', { ...chat, name: 'pins' }, 'Нет ключа записи'],
  ['collection.write', { ...chat, name: 'pins', key: 'k', pointer: {} }, 'Указатель без состояния'],
  ['collection.write', { ...chat, name: 'pins', key: 'k' }, { recordId: '' }],
  ['pool.add', {}, 'Нет имени пула'],
  ['pool.add', { name: 'Dev' }, 'Нет слага пула'],
  ['pool.add', { name: 'Dev', slug: 'dev' }, 'Нет адреса реле'],
  ['pool.add', { name: 'Dev', slug: 'dev', serverUrl: 'ws://r' }, 'Нет ключа пула'],
  ['pool.add', { name: 'Dev', slug: 'dev', serverUrl: 'ws://r', key: ' ' }, { pool: 'p1' }],
  ['pool.update', {}, 'Нет пула'],
  ['pool.update', { pool: 'p1' }, { pool: 'p2' }],
  ['pool.remove', {}, 'Нет пула'],
  ['pool.remove', { pool: 'p1' }, { pool: 'p1' }],
  ['pool.key', {}, 'Нет пула'],
  ['pool.key', { pool: 'p1' }, { key: 'secret' }],

  ['call.start', {}, 'Нет чата'],
  ['call.start', chat, {}],
  ['call.accept', {}, 'Нет чата'],
  ['call.accept', { ...chat, recv: true }, {}],
  ['call.decline', {}, 'Нет чата'],
  ['call.decline', chat, {}],
  ['call.leave', {}, 'Нет чата'],
  ['call.leave', chat, {}],
  ['call.mute', {}, 'Нет чата'],
  ['call.mute', chat, 'Нужно true или false'],
  ['call.mute', { ...chat, on: true }, {}],

  ['profile.create', { lang: 'по-русски' }, 'Язык: нужен тег BCP 47'],
  ['profile.create', { name: ' ', lang: '' }, 'Нет имени'],
  ['profile.create', { name: ' Anna ', lang: 'es-AR' }, { self: SELF }],
  ['profile.image', {}, 'Нет картинки'],
  [
    'profile.image',
    { image: 'data:image/jpeg;base64,AA==' },
    ['bad-image', 'Ждали base64 без приставки data:'],
  ],
  ['profile.image', { image: '' }, { self: SELF }],
  ['profile.lang', { lang: ' ' }, 'Нет языка'],
  ['profile.lang', { lang: 'en' }, { self: SELF }],
  ['profile.name', {}, 'Нет имени'],
  ['profile.name', { name: 'Anna' }, { self: SELF }],
  ['profile.key.rotate', {}, { published: ['dev:1'], refused: [] }],
  ['sync.set', { on: 'yes' }, 'Нужно true или false'],
  ['sync.set', { on: false }, { on: false }],
  ['account.export', {}, ['password-required', 'Нет пароля файла']],
  ['account.export', { password: ' ' }, { file: 'account' }],
  ['account.import', { password: 'p' }, 'Нет файла учётки'],
  ['account.import', { file: '{}' }, 'Нет пароля'],
  ['account.import', { file: '{}', password: 'p' }, { did: 'd', name: 'n', chats: 1 }],

  ['log.note', { line: ' ' }, 'Пустая строка'],
  ['log.note', { line: 'opened the menu' }, {}],
  ['log.measure', {}, { bytes: 7, lines: 1, limit: 100, since: 60_000 }],
  ['log.measure', { since: 5 }, { bytes: 7, lines: 1, limit: 100, since: 5 }],
  ['log.send', {}, 'Нет чата'],
  [
    'log.send',
    chat,
    { file: 'f1', bytes: 7, lines: 1, name: expect.stringMatching(/^kiv-page-.*\.log$/) },
  ],
]

const answerOf = (outcome: Outcome) => {
  if (typeof outcome === 'string') return { ok: false, code: 'bad-params', message: outcome }
  if (!Array.isArray(outcome)) return { ok: true, value: outcome }
  return { ok: false, code: outcome[0], message: outcome[1] }
}

test('every command refuses its first invalid parameter, or returns its result', async () => {
  for (const [name, params, outcome] of CASES)
    expect([name, params, await ask(name, params)]).toEqual([name, params, answerOf(outcome)])
  expect(new Set(CASES.map(([name]) => name))).toEqual(new Set(Object.keys(CONTRACT_COMMANDS)))
})

test('passes parameters to the backends trimmed, with defaults and without empty values', async () => {
  const { commands, profile } = deps
  await ask('receipt.send', { ...chat, messages: ['m', '', 'n'] })
  expect(commands.sendReceipts).toHaveBeenCalledWith({ ...chat, messages: ['m', 'n'] })
  await ask('chat.meta', { ...chat, title: '', avatar: 'x', pictureFile: 'f' })
  expect(commands.updateChatMeta).toHaveBeenCalledWith({ ...chat, avatar: 'x' })
  await ask('member.grant', { ...chat, did: 'd', name: 'Boris' })
  const seat = { ...chat, did: 'd', name: 'Boris', role: 'member' }
  expect(commands.grantSeat).toHaveBeenCalledWith(seat)
  await ask('profile.create', { name: ' Anna ', lang: '' })
  expect(profile.create).toHaveBeenCalledWith('Anna', undefined)

  await ask('log.send', { ...chat, since: 5 })
  const [sent] = commands.sendFiles.mock.calls.at(-1) as unknown as [
    { attachments: { size: number; bytes: { blob: Blob } }[] },
  ]
  expect(await sent.attachments[0]!.bytes.blob.text()).toBe('чай\n')
  expect(sent.attachments[0]!.size).toBe(7)
})

test('refuses a command whose dependency is missing before validating its parameters', async () => {
  const missing: Partial<Record<CommandName, string>> = {
    'profile.image': 'В этом окне личности нет: картинку ставить некому',
    'profile.lang': 'В этом окне личности нет: язык менять некому',
    'profile.name': 'В этом окне личности нет: имя менять некому',
    'profile.create': 'В этом окне личность не заводится: источника нет',
    'space.reclaim': 'В этом окне учёта места нет: освобождать нечем',
    'space.clear': 'В этом окне учёта места нет: очищать нечем',
    'search.messages': 'В этом окне поиска нет: индекс не поднят',
    'keeper.invite': 'Хранителя приглашает узел: окно зовёт свою дорогу',
    'buddy.request': 'В этом окне просить хранителя нечем',
    'knock.send': 'В этом окне ящика нет: стучаться и отвечать нечем',
    'knock.accept': 'В этом окне ящика нет: стучаться и отвечать нечем',
    'knock.decline': 'В этом окне ящика нет: стучаться и отвечать нечем',
    'log.note': 'В этом окне журнала нет: отправлять нечего',
    'log.measure': 'В этом окне журнала нет: отправлять нечего',
    'log.send': 'В этом окне журнала нет: отправлять нечего',
  }
  for (const name of Object.keys(CONTRACT_COMMANDS) as CommandName[]) {
    const text = missing[name]
    const answer = text
      ? { ok: false, code: 'unsupported', message: text }
      : { ok: false, code: 'internal', message: 'Команды без приёмника' }
    if (name !== 'file.message') expect([name, await ask(name, {}, {})]).toEqual([name, answer])
  }
  const { commands } = deps
  expect(await ask('file.message', attached, {})).toMatchObject({
    code: 'unsupported',
    message: 'Ленты в этом окне нет',
  })
  expect(await ask('sync.set', {}, { commands })).toMatchObject({
    code: 'unsupported',
    message: 'Источник профиля не подключён',
  })
  expect(await ask('account.import', {}, { commands })).toMatchObject({
    code: 'unsupported',
    message: 'Импорт учётки этой реализации не подключён',
  })
  const { journal } = deps
  expect(await ask('log.send', chat, { journal })).toMatchObject({
    code: 'internal',
    message: 'Команды без приёмника',
  })
})

test('supports exactly the commands that it does not refuse as unsupported', async () => {
  const client = new LocalClient(deps)
  for (const name of Object.keys(CONTRACT_COMMANDS) as CommandName[]) {
    const answer = await ask(name, {})
    const isRefused = !answer.ok && answer.code === 'unsupported'
    expect([name, client.supports(name)]).toEqual([name, !isRefused])
  }
})

test('maps backend errors to refusals, using specific codes for known errors', async () => {
  const { commands, profile, journal } = deps
  const link = { link: 'l', avatarId: 'a' }
  const emoji = { ...message, emoji: '🦊' }
  const cases: [CommandName, object, keyof CommandBackends, Error, RefusalCode][] = [
    ['send', { ...chat, text: 'tea' }, 'send', new Error('no key'), 'internal'],
    [
      'reaction.add',
      emoji,
      'addReaction',
      new ChatPromiseRefusal('deny', 'reactions', 'c'),
      'denied',
    ],
    [
      'receipt.send',
      { ...chat, messages: ['m'] },
      'sendReceipts',
      new ChatPromiseRefusal('wait', 'readReceipts', 'c'),
      'not-ready',
    ],
    ['chat.join', link, 'joinChat', new ForeignPersonalInviteError(), 'invite-foreign'],
    ['chat.join', link, 'joinChat', new PoolSlugTakenError('dev', 'Dev'), 'pool-slug-taken'],
    ['invite.describe', link, 'describeInvite', new ExpiredInviteError(), 'invite-expired'],
    [
      'file.download',
      attached,
      'downloadFile',
      new DownloadStalledError('f', 'no-answer'),
      'internal',
    ],
  ]
  for (const [name, params, backend, error, code] of cases) {
    commands[backend].mockRejectedValueOnce(error)
    expect(await ask(name, params)).toEqual({ ok: false, code, message: error.message })
  }

  commands.downloadFile.mockRejectedValueOnce(new DownloadStalledError('f', 'waiting-sender'))
  expect(await ask('file.download', attached)).toEqual({
    ok: true,
    value: { file: 'f', stalled: 'waiting-sender' },
  })
  for (const [outcome, code] of [
    ['not-left', 'not-left'],
    ['key-rotated', 'key-rotated'],
    ['no-key', 'denied'],
  ] as const) {
    commands.returnTo.mockResolvedValueOnce(outcome)
    expect(await ask('chat.return', chat)).toMatchObject({ ok: false, code })
  }
  commands.purge.mockResolvedValueOnce('not-left')
  expect(await ask('chat.purge', chat)).toMatchObject({
    code: 'not-left',
    message: 'Из этого чата не выходили',
  })
  profile.self.mockReturnValue(SELF)
  expect(await ask('profile.create', { name: 'Anna' })).toMatchObject({
    message: 'Личность уже заведена',
  })
  journal.slice.mockResolvedValueOnce({ text: '', bytes: 0, lines: 0, first: 0 })
  expect(await ask('log.send', chat)).toMatchObject({
    code: 'not-found',
    message: 'Журнала за этот промежуток нет',
  })
})

test('never rejects, even with malformed parameters, unknown commands or throwing backends', async () => {
  const fails = () => {
    throw new Error('broken')
  }
  const broken = new Proxy({}, { get: () => fails })
  const brokenDeps = Object.fromEntries(Object.keys(deps).map((group) => [group, broken]))
  const names = [...Object.keys(CONTRACT_COMMANDS), 'constructor', '__proto__', 'toString', 'ping']
  const odd = { chat: 3, message: {}, link: 5, text: 1, attachments: [null, 4], info: 'x', from: 0 }
  const whole = { ...chat, text: 't', id: 'i', to: 't', line: 'l', did: 'd', attachments: [file()] }
  for (const name of names)
    for (const params of [undefined, null, 7, {}, odd, whole])
      for (const record of [deps, brokenDeps, {}])
        expect(await ask(name, params, record)).toMatchObject({ ok: expect.any(Boolean) })
  expect(await ask('constructor', {})).toEqual({
    ok: false,
    code: 'internal',
    message: 'Неизвестная команда: constructor',
  })
  expect(await ask('account.import', { file: 'f', password: 'p' }, brokenDeps)).toMatchObject({
    code: 'internal',
  })
})

test('times out a hanging command at its deadline and ignores a late result', async () => {
  vi.useFakeTimers()
  const { commands, account, knocks, search, space, profile } = deps
  const never = () => new Promise<never>(() => {})
  commands.exportAccount.mockImplementation(never)
  commands.rotateProfileKey.mockImplementation(never)
  commands.muteChat.mockImplementation(never)
  commands.rotateChatKey.mockImplementation(never)
  commands.leave.mockImplementation(never)
  commands.returnTo.mockImplementation(never)
  commands.purge.mockImplementation(never)
  commands.blockAdd.mockImplementation(never)
  commands.addReaction.mockImplementation(never)
  commands.removeReaction.mockImplementation(never)
  commands.pinChat.mockImplementation(never)
  commands.writeCollection.mockImplementation(never)
  commands.declareCollection.mockImplementation(never)
  commands.setChatRetention.mockImplementation(never)
  commands.blockRemove.mockImplementation(never)
  commands.editFileInfo.mockImplementation(never)
  space.clear.mockImplementation(never)
  space.reclaim.mockImplementation(never)
  commands.editMessage.mockImplementation(never)
  commands.deleteMessage.mockImplementation(never)
  commands.forwardMessage.mockImplementation(never)
  commands.updateChatMeta.mockImplementation(never)
  commands.setInviteMode.mockImplementation(never)
  commands.grantSeat.mockImplementation(never)
  knocks.accept.mockImplementation(never)
  commands.createChat.mockImplementation(never)
  commands.createInvite.mockImplementation(never)
  commands.describeInvite.mockImplementation(never)
  search.search.mockImplementation(never)
  profile.setName.mockImplementation(never)
  account.import.mockImplementation(never)
  let finish: ((id: string) => void) | undefined
  commands.send.mockImplementation(() => new Promise((resolve) => (finish = resolve)))

  const deadlines: [CommandName, object, number][] = [
    ['send', { ...chat, text: 'tea' }, 10_000],
    ['profile.name', { name: 'Anna' }, 10_000],
    ['search.messages', { query: 'tea' }, 65_000],
    ['account.export', { password: 'p' }, 60_000],
    ['profile.key.rotate', {}, 60_000],
    ['chat.mute', { ...chat, until: 5 }, 60_000],
    ['chat.key.rotate', chat, 60_000],
    ['chat.leave', chat, 60_000],
    ['chat.return', chat, 60_000],
    ['chat.purge', chat, 60_000],
    ['block.add', chat, 60_000],
    ['reaction.add', { ...chat, message: 'tea', emoji: '🍵' }, 60_000],
    ['reaction.remove', { ...chat, message: 'tea', emoji: '🍵' }, 60_000],
    ['chat.pin', { ...chat, pinned: true }, 60_000],
    ['collection.write', { ...chat, name: 'pins', key: 'msg:tea' }, 60_000],
    ['collection.declare', { ...chat, name: 'x.pl.tea', delete: true }, 60_000],
    ['chat.retention', { ...chat, forever: true }, 60_000],
    ['block.remove', chat, 60_000],
    ['file.info', { ...attached, info: [] }, 60_000],
    ['space.clear', { all: true }, 60_000],
    ['space.reclaim', { bytes: 9 }, 60_000],
    ['message.edit', { ...chat, message: 'tea', text: 'milk' }, 60_000],
    ['message.delete', { ...chat, message: 'tea' }, 60_000],
    ['chat.meta', { ...chat, title: 'Tea' }, 60_000],
    ['chat.access', { ...chat, invite: 'open' }, 60_000],
    ['member.grant', { ...chat, did: 'did:boris' }, 60_000],
    ['knock.accept', { id: 'k1' }, 60_000],
    ['message.forward', { ...chat, message: 'tea', to: 'work' }, 60_000],
    ['chat.create', { name: 'Tea', poolSlug: 'dev', creatorAvatarId: 'anna' }, 60_000],
    ['invite.create', chat, 60_000],
    ['invite.describe', { link: 'l' }, 60_000],
  ]
  for (const deadlineMs of [undefined, 2000])
    for (const [name, params, own] of deadlines) {
      const limit = deadlineMs ?? own
      const answer = vi.fn()
      void ask(name, params, { ...deps, ...(deadlineMs && { deadlineMs }) }).then(answer)
      await vi.advanceTimersByTimeAsync(limit - 1)
      expect(answer).not.toHaveBeenCalled()
      await vi.advanceTimersByTimeAsync(1)
      finish?.('too late')
      await vi.advanceTimersByTimeAsync(100_000)
      const refusal = { ok: false, code: 'timeout', message: `Нет ответа за ${limit} мс` }
      expect(answer.mock.calls).toEqual([[refusal]])
    }

  const imported = vi.fn()
  void ask('account.import', { file: 'f', password: 'p' }, { ...deps, deadlineMs: 5 }).then(
    imported,
  )
  await vi.advanceTimersByTimeAsync(3_600_000)
  expect(imported).not.toHaveBeenCalled()
  expect(vi.getTimerCount()).toBe(0)
})

test('refuses a command as "unsupported" when its backend is missing, and runs the others', async () => {
  const deps = { commands: { muteChat: async () => {} } }
  expect(await ask('chat.pin', { chat: 'tea', pinned: true }, deps)).toMatchObject({
    ok: false,
    code: 'unsupported',
  })
  expect(await ask('chat.mute', { chat: 'tea', until: 0 }, deps)).toMatchObject({ ok: true })
})
