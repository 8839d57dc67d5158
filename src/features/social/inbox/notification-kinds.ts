import type { CandidateIconName } from '@/components/icon/candidate-icon-paths'

interface NotificationKindRow {
  label: string
  /** Stands for it where there is no picture. */
  glyph: string
  icon: CandidateIconName
  /** Its switch among the settings. */
  setting: { label: string; description: string }
  /** What its notifications may be about. */
  leadsTo: readonly string[]
}

/** What notifications tell of, in the order of the settings. */
export const NOTIFICATION_KINDS = {
  interaction: {
    label: '互动消息',
    glyph: '互',
    icon: 'message',
    setting: { label: '互动与关注通知', description: '关注、评论等互动消息。' },
    leadsTo: ['conversation', 'profile', 'release', 'cast'],
  },
  system: {
    label: '系统消息',
    glyph: '系',
    icon: 'bell',
    setting: { label: '系统通知', description: '账号安全等系统消息。' },
    leadsTo: ['none', 'release', 'premiere', 'promo'],
  },
  earnings: {
    label: '收益消息',
    glyph: '收',
    icon: 'wallet',
    setting: { label: '收益通知', description: '与收益相关的消息。' },
    leadsTo: ['earnings'],
  },
  support: {
    label: '服务消息',
    glyph: '服',
    icon: 'help',
    setting: { label: '客服与反馈通知', description: '客服回复与反馈处理消息。' },
    leadsTo: ['support'],
  },
  creation: {
    label: '创作消息',
    glyph: '创',
    icon: 'fileText',
    setting: { label: '创作通知', description: '创作进度与结果消息。' },
    leadsTo: ['novel'],
  },
} as const satisfies Record<string, NotificationKindRow>

export type NotificationKind = keyof typeof NOTIFICATION_KINDS
export const NOTIFICATION_KIND_NAMES = Object.keys(NOTIFICATION_KINDS) as NotificationKind[]

const columnOf = <Value>(read: (row: NotificationKindRow) => Value) =>
  Object.fromEntries(NOTIFICATION_KIND_NAMES.map((kind) => [kind, read(NOTIFICATION_KINDS[kind])])) as Readonly<
    Record<NotificationKind, Value>
  >
export const NOTIFICATION_KIND_LABELS = columnOf(({ label }) => label)
export const NOTIFICATION_KIND_GLYPHS = columnOf(({ glyph }) => glyph)
export const NOTIFICATION_KIND_ICONS = columnOf(({ icon }) => icon)

interface TargetPage {
  /** Without a leading slash. */
  routePath: string
  /** The query key that carries the resource's id. Lists have none. */
  idParam?: string
}

interface NotificationTargetRow extends TargetPage {
  /** The server may name it, and the row then opens nothing. */
  isClosed?: true
}

export type NotificationTargetName = (typeof NOTIFICATION_KINDS)[NotificationKind]['leadsTo'][number]

/** The page that opens what a notification is about. */
export const NOTIFICATION_TARGETS: Readonly<Record<NotificationTargetName, NotificationTargetRow>> = {
  none: { routePath: 'pages/social/message-system-detail' },
  release: { routePath: 'pages/consume/drama-detail', idParam: 'id' },
  conversation: { routePath: 'pages/social/chat-thread', idParam: 'conversationId' },
  earnings: { routePath: 'pages/me/earnings-center' },
  support: { routePath: 'pages/me/support-tickets' },
  profile: { routePath: 'pages/social/message-following-detail', idParam: 'profileRef' },
  // On purpose: people enter a premiere with their ticket.
  premiere: { routePath: 'pages/launch/conference-lobby', idParam: 'premiereId', isClosed: true },
  cast: { routePath: 'pages/me/cast-reupload-detail', idParam: 'invitationId' },
  promo: { routePath: 'pages/trailer/promo-share-center', idParam: 'assetId' },
  novel: { routePath: 'pages/create/novel-editor', idParam: 'novelId' },
}
export const NOTIFICATION_TARGET_NAMES = Object.keys(NOTIFICATION_TARGETS) as NotificationTargetName[]

/** Any of them may lead nowhere: where it leads may be new. */
export function mayLeadTo(kind: NotificationKind, target: NotificationTargetName): boolean {
  const targets: readonly NotificationTargetName[] = NOTIFICATION_KINDS[kind].leadsTo
  return target === 'none' || targets.includes(target)
}

/** A finished story is read, not edited. */
export const MANUSCRIPT_PAGE: TargetPage = { routePath: 'pages/consume/novel-read-content', idParam: 'novelId' }

/** The only pages that a notification may open, even if the server names others. */
export const NOTIFICATION_PAGES: ReadonlySet<string> = new Set([
  ...Object.values(NOTIFICATION_TARGETS).flatMap(({ routePath, isClosed }) => (isClosed ? [] : routePath)),
  MANUSCRIPT_PAGE.routePath,
  'pages/social/message-earning-list',
  'pages/social/message-service-list',
  'pages/social/watch-room',
])
