import type { AnalyticsSnapshot } from '@/features/consume/playback/analytics/analytics-snapshot'
import type { DanmakuItem, DanmakuPreference } from '@/features/consume/danmaku/danmaku-records'
import type { WatchInterval, WatchRewardReport } from '@/features/wallet/watch-reward/watch-reward-records'
import type { Listeners } from '@/lib/listeners'
import { sampleMarks, sampleProgress } from './activity/sample-activity'
import { everybody } from './audience'
import type { AccountSettings } from './own-account/account-settings'
import type { AnnouncedUpdate } from './own-account/announced-update'
import type { PromoVideo, Story } from './catalogue/work'
import { ownerIdOf, works } from './catalogue/works'
import type { Fault, FinalRefusal, Mood } from './fault-orders'
import type { KeptComment, ReadingProgress } from './kept-activity'
import { findSamplePerson, strangers, type Person } from './people'
import type { Thread } from './social/messages/kept-thread'
import type { Notice } from './social/notifications/kept-notice'
import type { KeptParty } from './social/watch/kept-party'
import { hasTrait, neighbourhood } from './social/neighbourhood'
import { sampleRelations, type FriendRequest } from './social/sample-relations'
import { sampleTickets, type KeptTicket } from './tickets'
import type { Finance } from './wallet/finance'
import { createPointsBook, type PointsBook } from './wallet/points-account'
import { createFinance } from './wallet/sample-orders'

export interface Session {
  id: string
  userId: string
  refreshToken: string
  /** Its reply may have been lost, so the token before stays good until the new one has been used. */
  previousRefreshToken?: string
  accessTokens: Map<string, number>
  /** How its owner recognises the phone. */
  device?: { label: string | null; platform: string | null }
  lastSeenAtMs: number
}

export interface Challenge {
  id: string
  phone: string
  purpose: string
  clientRequestId: string
  code: string
  sentAt: number
  wrongTries: number
  /** The phone that has signed in with it: should the answer be lost on the way, it may do so again. */
  usedBy?: string
}

/** What minor mode knows of one account. Nobody can read the guardian's PIN here. */
export interface MinorModeAccount {
  enabled: boolean
  pinHash: string
  roundStartedAtMs: number
  /** The viewing of this round, by its start: a span that is sent twice counts once. */
  viewing: Map<number, number>
}

/** One file on its way here, in parts of the size that the app chose. */
export interface UploadSession {
  id: string
  ownerId: string
  file: {
    purpose: string
    filename: string
    sizeBytes: number
    mimeType: string
    sha256: string
    partSizeBytes: number
  }
  state: 'uploading' | 'completed' | 'failed' | 'aborted'
  parts: Map<number, { bytes: Uint8Array; etag: string; isConfirmed?: true }>
  mediaId: string | null
  failureReason: string | null
  /** A stored file is looked at before others may use it, which takes until it has been asked for once. */
  isChecked: boolean
  /** The final cut of a promo video, and whether its author says that it was made with AI. */
  finalCut?: { contentSource: 'ai' | 'non_ai' }
  /** A recording that may still be going on, so its size and digest come at the end. */
  isRecording?: boolean
}

/** Its address lets anybody put the bytes of one part there. */
export interface UploadGrant {
  session: UploadSession
  partNumber: number
  isExpired: boolean
  /** Only counts for films, whose parts take long. */
  expiresAtMs: number
}

/** A video that earns points while it is watched. */
export interface GrantedVideo extends Pick<WatchRewardReport, 'episodeId' | 'mediaId'> {
  issuedAtMs: number
  expiresAtMs: number
}

export interface WatchedInterval extends Omit<WatchRewardReport, 'grant' | 'intervals'> {
  userId: string
  interval: WatchInterval
}

/** The danmaku of one video. */
export interface DanmakuTimeline {
  items: DanmakuItem[]
  /** Those that were sent here, in their order, by who sent them and the id of the message. */
  sent: Map<string, DanmakuItem>
  /** Open streams, which want to know of the next one. */
  listeners: Listeners
}

/** Everything that the local back end remembers. */
export interface World {
  /** What people have decided about their accounts. */
  settings: Map<string, AccountSettings>
  /** A new version of the app that was announced. */
  appUpdate?: AnnouncedUpdate
  /** Avatars and covers that were uploaded. */
  profilePictures: Map<string, Blob>
  /** By their numbers, from 1. */
  tickets: KeptTicket[]
  /** Who has blocked whom, "ID ID", and when. */
  blocks: Map<string, number>
  /** Who follows whom: "ID ID". */
  follows: Set<string>
  /** Who knows whom: "ID ID", and the other way round. */
  friends: Set<string>
  friendRequests: FriendRequest[]
  /** How often people have made the code on their card anew. */
  codeResets: Map<string, number>
  /** Codes of an older kind, each good for one scan. By their tokens. */
  friendCodes: Map<string, { ownerId: string; expiresAtMs: number; isUsed: boolean }>
  /** What people have decided to do, and when. */
  plans: { dueAtMs: number; act(): void }[]
  /** They act by hand, so they decide nothing by themselves. */
  signedInOnce: Set<string>
  /** What people have said to each other, and who has found something there already. */
  threads: Map<string, Thread>
  hasThreads: Set<string>
  /** The rooms where people watch together. */
  parties: Map<string, KeptParty>
  /** What everybody was told, by their ids. */
  notices: Map<string, Notice[]>
  /** How far everybody's works had come when they were last told of them. */
  toldOfWorks: Map<string, Map<string, string>>
  beganAtMs: number
  /** What people like and keep: "ID RELEASE". */
  likes: Set<string>
  favorites: Set<string>
  /** The stories that people wish were dramas. */
  wishes: Set<string>
  /** What was shared: "ACTION RELEASE". */
  shares: Set<string>
  /** Who wrote what: by a release's id, or by that, "/" and a comment's id. */
  authors: Map<string, string>
  accounts: Map<string, Person>
  sessions: Map<string, Session>
  challenges: Map<string, Challenge>
  faults: Fault[]
  /** By method, path and body. */
  finalRefusals: Map<string, FinalRefusal>
  /** At its best without one. */
  mood?: Mood
  accessTokenSeconds: number
  aiConsents: Set<string>
  points: PointsBook
  finance: Finance
  /** New users, and how often they have asked for their welcome points. */
  welcomeRewards: Map<string, number>
  minorModes: Map<string, MinorModeAccount>
  /** Whether a user agreement has come out that everybody must confirm, and who has done so. */
  legal: { hasNewAgreement: boolean; confirmed: Set<string> }
  uploads: Map<string, UploadSession>
  uploadGrants: Map<string, UploadGrant>
  /** How many of the next grants have run out before they reach the app. */
  expiredGrantsToCome: number
  /** By their ids. */
  playbackSessions: Map<string, AnalyticsSnapshot>
  /** By their tokens. */
  watchGrants: Map<string, GrantedVideo>
  watchedIntervals: WatchedInterval[]
  readingProgress: Map<string, ReadingProgress>
  /** Who has cleared what they watched and read until then, and what they were told for each request. */
  clearedHistories: Map<
    string,
    { upToRevision: number; receipts: Map<string, { receiptId: string; deletedCount: number }> }
  >
  /** A chapter that can't be read is mended after a while. */
  readsOfBrokenChapter: number
  /** What was watched or read for long enough: a release by the id of its event. */
  qualifiedViews: Map<string, string>
  /** The ids of the ads that were reported as shown. */
  adImpressions: Set<string>
  /** By their releases, in the order in which they are read. */
  comments: Map<string, KeptComment[]>
  /** By the ids of the requests that brought them. */
  commentRequests: Map<string, KeptComment>
  /** By their videos. */
  danmaku: Map<string, DanmakuTimeline>
  danmakuPreferences: Map<string, DanmakuPreference>
  /** The stories and promo videos that were made and published here since. */
  findPublished(releaseId: string): Story | PromoVideo | undefined
  /** Those of the stories among them that are online for everybody. */
  listToldStories(): Story[]
  announce(text: string): void
}

export function createWorld(announce: (text: string) => void = () => {}): World {
  const { follows, friends, requests } = sampleRelations()
  return {
    tickets: sampleTickets(),
    blocks: new Map(),
    follows,
    friends,
    friendRequests: requests,
    codeResets: new Map(),
    friendCodes: new Map(),
    plans: [],
    signedInOnce: new Set(),
    threads: new Map(),
    hasThreads: new Set(),
    parties: new Map(),
    notices: new Map(),
    toldOfWorks: new Map(),
    beganAtMs: Date.now(),
    likes: sampleMarks(2),
    favorites: sampleMarks(3),
    wishes: new Set(),
    shares: new Set(),
    authors: new Map([
      ...works.map((work) => [work.releaseId, ownerIdOf(work)] as const),
      authorship('r1', 'chenmo'),
      authorship('r1/c1', 'xiaoman'),
    ]),
    accounts: new Map(
      [...everybody, ...neighbourhood, ...strangers].map(({ look, signInName, ...person }) => [
        person.userId,
        {
          ...person,
          ...(look &&
            !hasTrait(person.userId, 'no-picture') && {
              avatarUrl: `https://media.tavlo.test/portraits/${signInName}.svg`,
            }),
        },
      ]),
    ),
    sessions: new Map(),
    settings: new Map(),
    profilePictures: new Map(),
    challenges: new Map(),
    faults: [],
    finalRefusals: new Map(),
    accessTokenSeconds: 15 * 60,
    aiConsents: new Set(),
    points: createPointsBook(),
    finance: createFinance(),
    welcomeRewards: new Map(),
    minorModes: new Map(),
    legal: { hasNewAgreement: false, confirmed: new Set() },
    uploads: new Map(),
    uploadGrants: new Map(),
    expiredGrantsToCome: 0,
    playbackSessions: new Map(),
    watchGrants: new Map(),
    watchedIntervals: [],
    readingProgress: sampleProgress(),
    clearedHistories: new Map(),
    readsOfBrokenChapter: 0,
    qualifiedViews: new Map(),
    adImpressions: new Set(),
    comments: new Map(),
    commentRequests: new Map(),
    danmaku: new Map(),
    danmakuPreferences: new Map(),
    findPublished: () => undefined,
    listToldStories: () => [],
    announce,
  }
}

function authorship(work: string, signInName: string): [string, string] {
  return [work, findSamplePerson(signInName)?.userId ?? '']
}
