/*
 * Holds sample props for the screens of a premiere evening, from the theater and live film through
 * the ceremony to the credits, plus the comments sheet, creator panel and room status. Shared
 * objects such as `live`, `comments`, `ceremony` and `content` describe one consistent evening,
 * and each state spreads one of them or passes a few props of its own. Because the objects are
 * shared, changing a value here alters several screens at once.
 */
import type { CeremonyContent } from '@/features/launch/live/program-decode'
import { LONG_NAME } from '../sample-works'
import { sampleOf } from '../screen-sample'

const dramaTitle = '旧书店不打烊，以及一封写了三十年还没有寄出的信'
/**
 * Spread into the theater states that have a ticket; "without seat" leaves out all four fields
 * together.
 */
const seat = { seatLabel: '亲友团票席', seatCode: 'B-08', guestName: LONG_NAME, seated: true }

/**
 * Builds a CSS `background` shorthand to stand behind a screen. `film('rain-cover-1')` gives
 * `url(/service/films/stills/rain-cover-1.jpg) center / cover`; the slash is required there, since
 * it separates position from size.
 */
const film = (still: string) => ({ background: `url(/service/films/stills/${still}.jpg) center / cover` })
/**
 * Used twice, as the flying messages and as the comment rows, so adding a line lengthens both. The
 * texts range from four characters to a full sentence and include an emoji run, which exercises
 * different widths.
 */
const flights = ['主创辛苦了', '这一幕太好看了！', '想起我外婆了，她也有一家这样的店', '等了三十年', '👏👏👏']
/**
 * Each message takes its array index as `lane`, giving lanes 0 to 4 with one message apiece, and
 * the same index makes both ids unique. Lane 0 alone is marked as the creator's. None is `own` or
 * `pending`, so those looks do not appear in these samples.
 */
const danmaku = {
  available: true,
  enabled: true,
  hydrated: true,
  composerOpen: false,
  draft: '',
  sending: false,
  clockAdvancing: true,
  items: flights.map((content, lane) => ({
    renderId: `render-${lane}`,
    danmakuId: `danmaku-${lane}`,
    content,
    creator: lane === 0,
    own: false,
    pending: false,
    lane,
    durationSeconds: 13,
  })),
}
/**
 * Base for the live states. `elapsedSeconds` must stay within `totalSeconds`; 754 of 2710 places
 * the film a little over a quarter in. `hasMoved: false` with `canMove: true` leaves the viewer's
 * reaction still open.
 */
const live = {
  connected: true,
  dramaTitle,
  danmaku,
  screening: { title: dramaTitle, movedCount: 172, hasMoved: false, canMove: true },
  progress: { elapsedSeconds: 754, totalSeconds: 2710 },
} as const

/**
 * `index` is 0 for the first row, which is falsy, so that row gets `LONG_NAME`; the others become
 * 观众1 to 观众4. The ids follow the index as well, from `c0` to `c4`.
 */
const comments = {
  visible: true,
  draft: '',
  active: true,
  rows: flights.map((body, index) => ({
    id: `c${index}`,
    authorLabel: index ? `观众${index}` : LONG_NAME,
    body,
    createdAt: '',
  })),
  // Resolves to success at once without storing anything, so submitting in a sample adds no row to
  // `rows`.
  submit: async () => ({ ok: true }) as const,
}
/**
 * The seat figures add up to the check-in count: 8 + 27 + 55 + 6 = 96. `movedCount` also equals
 * the 172 used in `live`, so change these together.
 */
const aggregate = {
  checkInCount: 96,
  checkedInSeats: { guest: 8, family: 27, audience: 55, other: 6 },
  flowerCount: 1284,
  applauseCount: 3560,
  movedCount: 172,
  danmakuCount: 486,
}

const creatorName = '林晚'
const creatorAvatarUrl = '/service/films/stills/rain-cover-2.jpg'
const words =
  '谢谢你们今晚坐在这里。这家书店陪了我三十年，也陪过许多没有寄出的信；今晚，它们终于有了收信人。愿你们都能找到自己的那一封。'
/**
 * Spread into the creator ready screen and the ceremony stage, which then set their own `kind`,
 * `phase` or playback props. The position must not exceed the duration, here 12 of 42 seconds.
 */
const ceremony = { dramaTitle, creatorName, creatorAvatarUrl, words, positionSeconds: 12, durationSeconds: 42 }
/**
 * A curtain call in text mode: the words sit in `curtainThanks`, `creatorWords` is null, and the
 * four media fields are all unavailable. Eight names are listed and 88 omitted, which makes 96 and
 * agrees with `aggregate.checkInCount`. Adding a name therefore means lowering `omittedCount` by
 * one.
 */
const content: CeremonyContent = {
  kind: 'curtain_call',
  curtainMode: 'text',
  storyTitle: dramaTitle,
  creatorDisplayName: creatorName,
  curtainThanks: words,
  creatorWords: null,
  assetCreatedAt: '2025-06-08T16:30:00Z',
  aiDisclosure: 'known',
  contentState: 'confirmed',
  checkedInNames: ['小雨', '老周', LONG_NAME, '阿宁', '春生', '许曼', '阿婆家的猫', '江边的人'],
  omittedCount: 88,
  tts: 'unavailable',
  video: 'unavailable',
  voice: 'unavailable',
  media: 'unavailable',
}

/**
 * Spreads are shallow, so a state that changes a nested field has to rebuild that object:
 * `writing` spreads `danmaku` again to open the composer, since passing only `composerOpen` would
 * drop the messages. States such as `connecting` and the live `failed` skip the base on purpose of
 * having no film data, and the panel's `failed` differs from `loading` only by lacking
 * `dataLoading`.
 */
export default {
  ConferenceTheaterScreen: sampleOf(() => import('@/features/launch/room/screens/ConferenceTheaterScreen.vue'), {
    route: 'pages/launch/conference-theater',
    shell: { insetTop: 'immersive' },
    states: {
      waiting: { presentation: 'production', dramaTitle, countdownText: '距开场 12 分钟', ...seat },
      open: { presentation: 'production', dramaTitle: '末班轮渡', serverState: 'live', audienceEntered: 46, ...seat },
      'without seat': { presentation: 'production' },
    },
  }),
  ConferenceLiveScreen: sampleOf(() => import('@/features/launch/room/screens/ConferenceLiveScreen.vue'), {
    route: 'pages/launch/conference-live',
    shell: { insetTop: 'immersive', style: film('rain-cover-1') },
    states: {
      viewer: live,
      creator: {
        ...live,
        role: 'creator',
        creatorBroadcast: { id: 'b1', content: '感谢今晚每一位愿意停下来听完这个故事的人' },
      },
      writing: { ...live, danmaku: { ...danmaku, composerOpen: true } },
      finishing: { ...live, phase: 'drama', finishing: true, showDetails: true },
      loading: { ...live, playbackFeedback: 'loading' },
      'film failed': { ...live, playbackFeedback: 'failed' },
      connecting: { connecting: true },
      failed: {},
    },
  }),
  PremiereCommentsSheet: sampleOf(() => import('@/features/launch/room/screens/PremiereCommentsSheet.vue'), {
    route: 'pages/launch/conference-live',
    shell: { insetTop: 'immersive', style: film('rain-cover-1') },
    states: {
      full: comments,
      empty: { ...comments, rows: [] },
      refused: { ...comments, composerUnavailableMessage: '检票后可参与评论', canRecheckTicket: true },
    },
  }),
  PremiereCreatorPanel: sampleOf(() => import('@/features/launch/room/screens/PremiereCreatorPanel.vue'), {
    route: 'pages/launch/conference-live',
    shell: { insetTop: 'immersive', style: film('rain-cover-1') },
    states: {
      preset: { mode: 'dominate' },
      own: { mode: 'dominate', draft: '谢谢你们等了我三十年' },
      unconfirmed: { mode: 'dominate', pendingContent: '感谢今晚每一位愿意停下来听完这个故事的人' },
      data: { mode: 'data', aggregate },
      loading: { mode: 'data', dataLoading: true },
      failed: { mode: 'data' },
    },
  }),
  ConferenceCreatorReadyScreen: sampleOf(
    () => import('@/features/launch/room/screens/ConferenceCreatorReadyScreen.vue'),
    {
      route: 'pages/launch/conference-creator-ready',
      shell: { insetTop: 'immersive' },
      states: {
        speaking: { ...ceremony, progress: 34 },
        closed: { dramaTitle, playing: false },
        'without voice': { ...ceremony, playing: false, silent: true, audioStatus: '语音暂不可用，正在展示作者的话' },
      },
    },
  ),
  ConferenceCeremonyStage: sampleOf(() => import('@/features/launch/room/screens/ConferenceCeremonyStage.vue'), {
    route: 'pages/launch/conference-room',
    shell: { insetTop: 'immersive' },
    states: {
      opening: { ...ceremony, kind: 'opening', phase: 'speech' },
      curtain: { ...ceremony, kind: 'curtain', phase: 'speech' },
      failed: { ...ceremony, kind: 'opening', phase: 'speech', failed: true },
      screening: { ...ceremony, kind: 'opening', phase: 'outro' },
      complete: { ...ceremony, kind: 'curtain', phase: 'complete', creator: true },
    },
  }),
  ConferenceCurtainCallScreen: sampleOf(
    () => import('@/features/launch/room/screens/ConferenceCurtainCallScreen.vue'),
    {
      route: 'pages/launch/conference-curtain-call',
      shell: { insetTop: 'immersive' },
      states: {
        voice: {
          presentation: 'production',
          ceremonyContent: content,
          creatorAvatarUrl,
          mode: 'voice',
          durationSeconds: 25,
        },
        text: { presentation: 'production', ceremonyContent: content },
        ended: { voiceState: 'ended', creator: true },
      },
    },
  ),
  ConferencePreAdScreen: sampleOf(() => import('@/features/launch/room/screens/ConferencePreAdScreen.vue'), {
    route: 'pages/launch/conference-pre-ad',
    shell: { insetTop: 'immersive', style: film('kitchen-cover-1') },
    states: { program: { authoritative: true }, advertisement: {} },
  }),
  ConferenceCreditsScreen: sampleOf(() => import('@/features/launch/room/screens/ConferenceCreditsScreen.vue'), {
    route: 'pages/launch/conference-credits',
    shell: { insetTop: 'immersive' },
    states: {
      production: { presentation: 'production', ceremonyContent: content, musicPlaying: true, offsetSeconds: 12 },
      editorial: {
        presentation: 'production',
        ceremonyContent: content,
        editorial: true,
        musicPlaying: true,
        durationSeconds: 41,
        offsetSeconds: 14,
      },
      preview: { offsetSeconds: 14, playing: false },
    },
  }),
  RoomStatusScreen: sampleOf(() => import('@/features/launch/room/RoomStatusScreen.vue'), {
    route: 'pages/launch/conference-room',
    shell: { insetTop: 'immersive' },
    states: {
      loading: { status: { title: '正在进入首映礼放映厅…', actions: ['exit'], isWaiting: true } },
      failed: { status: { title: '暂时无法进入放映厅', text: '请稍后重试', actions: ['enter-again', 'exit'] } },
    },
  }),
}
