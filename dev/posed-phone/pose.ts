import type { EdgeInsets, PermissionAnswer, PermissionName } from '@/platform/shell'
import { RECORDER_OUTCOMES } from './microphone/recorder-outcomes'

/** What the phone shows when no app has a say. */
export const SYSTEM_BRIGHTNESS = 0.7

export type PosedSystem = 'android' | 'ios' | 'harmony'

/** The device on stage. */
export interface Pose {
  system: PosedSystem
  statusBarHeight: number
  safeAreaInsets: EdgeInsets
  /** "touch": the keyboard opens when a text field gets the focus. "called": only when a test opens it. */
  keyboard: 'called' | 'touch'
  keyboardHeight: number
  secureStore: 'works' | 'fails' | 'hangs'
  /** What the system has been told already. A test may change it. */
  permissions: Partial<Record<PermissionName, 'authorized' | 'denied' | 'restricted'>>
  /** What becomes of a link that is handed to another app. */
  share: (typeof SHARE_OUTCOMES)[number]
  /** Notes whose names begin so can't be written: `refused-notes=lumo.points.` */
  refusedNotes: string
  /** The apps that take payments: "all", or their names. "missing": the phone can't say. */
  wallets: string
  /** What somebody does there. "asks" shows buttons for it; "leaves": they come back without any answer. */
  wallet: (typeof WALLET_DEEDS)[number]
  /** When the other app says how it went: before the app is back in front, right after, 95 s later, or never. */
  walletAnswer: (typeof WALLET_ANSWERS)[number]
  /** How often they look back into the app before they decide, in the phone's own store, too. */
  walletLooks: number
  /** How long they take for it, without those looks. */
  walletSeconds: number
  /**
   * iOS: what somebody does in the phone's own store. "waits", "declined": somebody else says yes or no 10 s later; "waits-long":
   * yes after an hour.
   */
  store: (typeof STORE_DEEDS)[number]
  /** iOS: "never": that store's sheet closes without a word. */
  storeAnswer: (typeof STORE_ANSWERS)[number]
  /** iOS: whether that store lists purchases that still wait for somebody's yes. */
  storeQueue: (typeof STORE_QUEUES)[number]
  /** Android: what becomes of the ad in the home feed, where the build has one. */
  ad: (typeof AD_OUTCOMES)[number]
  /** The advertising network was started ahead, and its ads come sooner. */
  isAdRuntimeWarm: boolean
  shared: object[]
  /** What happens when the app turns the screen. "stays": nothing, and the phone says that it has. */
  turning: (typeof TURNING_OUTCOMES)[number]
  brightness: (typeof BRIGHTNESS_OUTCOMES)[number]
  /** From 0 to 1. */
  brightnessLevel: number
  /** What the phone's player makes of a story that is read aloud. */
  readerAudio: (typeof READER_AUDIO_OUTCOMES)[number]
  /** Android: whether the privacy policy was agreed to. */
  hasAgreedToPrivacyPolicy: boolean
  /** Android: whether the phone draws the text fields for comments itself. */
  hasCommentInput: boolean
  album: string[]
  /** What the scanner's camera looks at. Without it a picture is chosen from the album. */
  codeInSight: string
  scanner: (typeof SCANNER_OUTCOMES)[number]
  /** The picker for files of any kind. */
  documents: (typeof DOCUMENT_PICKERS)[number]
  /** "voice": this computer's microphone, or a murmur where it has none. */
  microphone: (typeof MICROPHONE_SOUNDS)[number]
  recorder: (typeof RECORDER_OUTCOMES)[number]
  /** Makes every recording this long: what was heard is repeated. 0: it is as long as it took. */
  takeSeconds: number
  /** "full": no file can be copied. */
  disk: (typeof DISK_OUTCOMES)[number]
  /** What the system answers when an app asks for a permission. */
  permissionAnswer: PermissionAnswer
  /** What the web view has kept by itself, in bytes. Null: it never answers. */
  resourceCacheBytes: number | null
  /** What becomes of a newer version of the app. */
  updates: (typeof UPDATE_OUTCOMES)[number]
  /** How late everything arrives that a component and its view module tell each other. */
  viewDelayMs: number
}

const UPDATE_OUTCOMES = ['works', 'refused', 'no-restart'] as const
const SCANNER_OUTCOMES = ['works', 'cancelled', 'fails', 'hangs'] as const
const DOCUMENT_PICKERS = ['works', 'missing'] as const
const DISK_OUTCOMES = ['works', 'full'] as const
const MICROPHONE_SOUNDS = ['voice', 'silence'] as const
const PERMISSION_ANSWERS = ['granted', 'denied', 'denied-present', 'denied-always', 'unknown'] as const
const AD_OUTCOMES = ['works', 'fails', 'hangs'] as const
const SHARE_OUTCOMES = ['works', 'cancelled', 'fails', 'hangs', 'no-wechat'] as const
export const WALLET_DEEDS = ['asks', 'pays', 'cancels', 'fails', 'leaves'] as const
export const STORE_DEEDS = ['asks', 'buys', 'cancels', 'waits', 'waits-long', 'declined', 'forbidden', 'fails'] as const
const STORE_QUEUES = ['whole', 'decided'] as const
const WALLET_ANSWERS = ['after', 'before', 'late', 'never'] as const
const STORE_ANSWERS = ['after', 'never'] as const
const TURNING_OUTCOMES = ['works', 'stays', 'fails', 'missing'] as const
const BRIGHTNESS_OUTCOMES = ['works', 'fails', 'missing'] as const
const READER_AUDIO_OUTCOMES = ['works', 'never-ready', 'never-plays', 'missing'] as const
const STATUS_BAR_HEIGHTS: Record<PosedSystem, number> = { android: 32, ios: 54, harmony: 36 }
const BOTTOM_INSETS: Record<PosedSystem, number> = { android: 20, ios: 34, harmony: 28 }

/** Keys of the address that choose the device. The app never sees them. */
const ADDRESS_KEYS = [
  'phone',
  'as',
  'top',
  'bottom',
  'keyboard',
  'secure-store',
  'share',
  'refused-notes',
  'wallets',
  'wallet',
  'wallet-answer',
  'wallet-looks',
  'wallet-seconds',
  'store',
  'store-answer',
  'store-queue',
  'view-delay',
  'resource-cache',
  'turning',
  'brightness',
  'reader-audio',
  'comment-input',
  'ad',
  'documents',
  'scanner',
  'microphone',
  'recorder',
  'take',
  'disk',
  'permission',
  'updates',
]

/** `?phone=ios&keyboard=touch&top=0`: what is missing is as on a common phone of that system. */
export function poseFromQuery(query: URLSearchParams): Pose {
  const system = oneOf(query.get('phone'), ['android', 'ios', 'harmony'])
  const statusBarHeight = lengthOf(query.get('top'), STATUS_BAR_HEIGHTS[system])
  const bottom = lengthOf(query.get('bottom'), BOTTOM_INSETS[system])
  return {
    system,
    statusBarHeight,
    safeAreaInsets: { top: statusBarHeight, right: 0, bottom, left: 0 },
    keyboard: oneOf(query.get('keyboard'), ['called', 'touch']),
    keyboardHeight: 300,
    secureStore: oneOf(query.get('secure-store'), ['works', 'fails', 'hangs']),
    permissions: {},
    share: oneOf(query.get('share'), SHARE_OUTCOMES),
    refusedNotes: query.get('refused-notes') ?? '',
    wallets: query.get('wallets') ?? 'all',
    wallet: oneOf(query.get('wallet'), WALLET_DEEDS),
    walletAnswer: oneOf(query.get('wallet-answer'), WALLET_ANSWERS),
    walletLooks: lengthOf(query.get('wallet-looks'), 0),
    walletSeconds: lengthOf(query.get('wallet-seconds'), 0),
    store: oneOf(query.get('store'), STORE_DEEDS),
    storeAnswer: oneOf(query.get('store-answer'), STORE_ANSWERS),
    storeQueue: oneOf(query.get('store-queue'), STORE_QUEUES),
    ad: oneOf(query.get('ad'), AD_OUTCOMES),
    isAdRuntimeWarm: false,
    shared: [],
    turning: oneOf(query.get('turning'), TURNING_OUTCOMES),
    brightness: oneOf(query.get('brightness'), BRIGHTNESS_OUTCOMES),
    brightnessLevel: SYSTEM_BRIGHTNESS,
    readerAudio: oneOf(query.get('reader-audio'), READER_AUDIO_OUTCOMES),
    hasAgreedToPrivacyPolicy: true,
    hasCommentInput: query.get('comment-input') === 'native',
    album: [],
    codeInSight: '',
    scanner: oneOf(query.get('scanner'), SCANNER_OUTCOMES),
    documents: oneOf(query.get('documents'), DOCUMENT_PICKERS),
    microphone: oneOf(query.get('microphone'), MICROPHONE_SOUNDS),
    recorder: oneOf(query.get('recorder'), RECORDER_OUTCOMES),
    takeSeconds: lengthOf(query.get('take'), 0),
    disk: oneOf(query.get('disk'), DISK_OUTCOMES),
    permissionAnswer: oneOf(query.get('permission'), PERMISSION_ANSWERS),
    resourceCacheBytes:
      query.get('resource-cache') === 'hangs' ? null : lengthOf(query.get('resource-cache'), 3_400_000),
    updates: oneOf(query.get('updates'), UPDATE_OUTCOMES),
    viewDelayMs: lengthOf(query.get('view-delay'), 0),
  }
}

/** The query as it would be without the device. */
export function withoutPose(search: string): string {
  return queryOf(piecesOf(search).filter((piece) => !choosesDevice(piece)))
}

/**
 * A shared link names its page by path, and the app then moves the page behind the "#". The device goes before the "#",
 * or the next reload would be on another phone.
 */
export function addressForPose({ pathname, search, hash }: Location): string {
  const pose = queryOf(piecesOf(search).filter(choosesDevice))
  return pathname.startsWith('/pages/') ? `/${pose}#${pathname}${withoutPose(search)}` : pathname + search + hash
}

const piecesOf = (search: string): string[] => search.replace(/^\?/, '').split('&').filter(Boolean)
const queryOf = (pieces: string[]): string => (pieces.length > 0 ? `?${pieces.join('&')}` : '')
const choosesDevice = (piece: string): boolean => ADDRESS_KEYS.includes(piece.split('=')[0] ?? '')

function oneOf<const Value extends string>(value: string | null, values: readonly [Value, ...Value[]]): Value {
  return values.find((known) => known === value) ?? values[0]
}

function lengthOf(value: string | null, usual: number): number {
  const given = Number.parseFloat(value ?? '')
  return given >= 0 ? given : usual
}
