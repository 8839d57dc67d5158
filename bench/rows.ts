/*
 * Lists what the bench can measure: a name leads to a description, a limit, a time allowance and a
 * function that does the work. Building the list opens nothing, because browsers and pages are
 * asked of the stage inside measure. Most of the work lies in the imported functions, and a row
 * picks the browser, address and arguments for them. Where two rows read different numbers of one
 * run, that run goes through once and its promise is shared.
 */
import { measureChatSwitching } from './chat-visits'
import { measureLongTalk } from './chat'
import { measureCommentScrolling } from './comments'
import { measureFeed } from './feed'
import { measureFirstFrames } from './first-frames'
import { measureFirstScripts } from './first-scripts'
import { measureHeap } from './heap'
import { LIMITS } from './limits'
import { measureHeadphones, measureWayToLobby } from './lobby'
import { measureMemory } from './memory'
import { measureQuietPolls } from './messages'
import { measureMineLayout, measureMineScrolling } from './mine'
import { measureOpening } from './opening'
import { measureEveningHeap, measureLateEvents, measureLateGuest, measureLivelyFilm } from './premiere'
import { measureProfile } from './profile'
import { measurePromoOpening, measurePromoPictures } from './promo'
import { measureChapterLayout, measureTurnLayouts } from './reader'
import { measureFirstLevel } from './recording'
import { measureReopening } from './reopening'
import { measureSharing } from './sharing'
import { measureLongestTask } from './sheets'
import { measureSignedInStart } from './signed-in-start'
import { measureSpeech } from './speech'
import type { Stage } from './stage'
import { measureStart } from './start'
import { measureSwipeScript } from './swipe-script'
import { measureSwiping } from './swiping'
import { measureStoring } from './telling'
import { measureTabOpening } from './tab-opening'

/**
 * The number that measure gives must be in the same terms as limit: a ratio, a count, or an amount
 * in unit.
 */
export interface Row {
  /**
   * With a slash, the number is the first divided by the second. In me-layout, 30 ms against 120
   * ms would give 0.25.
   */
  says: string
  limit: number
  /**
   * Left out for ratios and plain counts. It begins with a space, so that it can follow the number
   * directly.
   */
  unit?: string
  /** A page that never opens would keep everybody waiting. */
  seconds: number
  measure(stage: Stage): Promise<number>
}

/** For rows that come from the same measurement. */
function once<T>(measure: (stage: Stage) => Promise<T>): (stage: Stage) => Promise<T> {
  // Lives as long as the module, one for each call of once.
  let result: Promise<T> | undefined
  // Keeps the promise and not its value, so a second row that asks while the first still waits
  // joins the same run. A failure is kept as well, and both rows get it. The stage of the first
  // call is the one that counts; later ones are ignored.
  return (stage) => (result ??= measure(stage))
}

/**
 * Whichever of its two rows comes first pays for the whole run. That is why both allow the same
 * 180 seconds: either may be measured alone.
 */
const firstFrames = once(async ({ part, feedBrowser }) => measureFirstFrames(await feedBrowser(), await part('player')))
const feed = once(async ({ app, bare, feedBrowser }) => measureFeed(await feedBrowser(), app, await bare()))
const speech = once(async ({ app, feedBrowser }) => measureSpeech(await feedBrowser(), app))

/** `npm run bench NAME` measures one of them. */
export const ROWS: Record<string, Row> = {
  'first-page-script': {
    says: 'script up to the first page',
    limit: LIMITS.firstPageKilobytes,
    unit: ' KB',
    seconds: 30,
    // The last argument says where counting ends: here at the first page, in the next row at the
    // first video.
    measure: async ({ app, quickBrowser }) => measureFirstScripts(await quickBrowser(), app, 'page'),
  },
  'first-video-script': {
    says: 'script up to the first video',
    limit: LIMITS.firstVideoKilobytes,
    unit: ' KB',
    seconds: 30,
    measure: async ({ app, feedBrowser }) => measureFirstScripts(await feedBrowser(), app, 'video'),
  },
  start: {
    says: 'start to first page / bare Vue page',
    limit: LIMITS.startRatio,
    seconds: 90,
    measure: async ({ app, bare, quickBrowser }) => measureStart(await quickBrowser(), app, await bare()),
  },
  'open-page': {
    says: 'opening a page / swapping a component',
    limit: LIMITS.openPageRatio,
    seconds: 90,
    // Divides within each of 25 rounds and takes the median of those ratios, so a slow spell of
    // the machine tends to weigh on both sides of a round.
    measure: async ({ app, bare, quickBrowser }) => measureOpening(await quickBrowser(), app, await bare()),
  },
  'share-sheet': {
    says: 'opening the share sheet',
    limit: LIMITS.longestTaskMs,
    unit: ' ms',
    seconds: 60,
    // Shares its limit with confirm-dialog, and differs from it in the label handed over last.
    measure: async ({ part, quickBrowser }) => measureLongestTask(await quickBrowser(), await part('kit'), '分享面板'),
  },
  'confirm-dialog': {
    says: 'opening a confirm dialog',
    limit: LIMITS.longestTaskMs,
    unit: ' ms',
    seconds: 60,
    measure: async ({ part, quickBrowser }) => measureLongestTask(await quickBrowser(), await part('kit'), '确认弹窗'),
  },
  comments: {
    says: 'scrolling a thousand comments / a bare list of as many rows',
    limit: LIMITS.commentScrollRatio,
    seconds: 120,
    measure: async ({ part, quickBrowser }) => measureCommentScrolling(await quickBrowser(), await part('kit')),
  },
  'reopened-story': {
    says: 'a story reopened while the service is slow',
    limit: LIMITS.reopeningRatio,
    seconds: 120,
    // The chapters are held back for 3,000 ms in one half of the measurements. If the reader
    // waited for them, 100 ms at once would become about 3,100, a ratio of 31; a text shown
    // without waiting stays near 1.
    measure: async ({ app, quickBrowser }) => measureReopening(await quickBrowser(), app),
  },
  heap: {
    says: 'heap after 200 pages / after 20',
    limit: LIMITS.heapRatio,
    seconds: 240,
    measure: async ({ app, calmBrowser }) => measureHeap(await calmBrowser(), app),
  },
  chapter: {
    says: 'laying out a chapter / its text in a bare element',
    limit: LIMITS.chapterRatio,
    seconds: 120,
    // Fastest opening over fastest bare layout. Should the bare text ever fit into a single
    // column, its time is NaN, and Math.min carries that through to the result.
    measure: async ({ part, feedBrowser }) => measureChapterLayout(await feedBrowser(), await part('reader')),
  },
  'turned-page': {
    says: 'layouts while a page is dragged and turned',
    limit: LIMITS.turnLayouts,
    seconds: 60,
    // A count of layouts during one swipe, not a ratio, so a change in the length of the swipe or
    // in what ends the wait can change it.
    measure: async ({ part, feedBrowser }) => measureTurnLayouts(await feedBrowser(), await part('reader')),
  },
  'long-talk-reply': {
    says: 'pieces of a reply in a long talk / in a short one',
    limit: LIMITS.longTalkPieceRatio,
    seconds: 240,
    // Doesn't go through once: the last argument chooses what is measured, so this row and
    // long-talk-keys make separate runs.
    measure: async ({ part, feedBrowser }) => measureLongTalk(await feedBrowser(), await part('chat'), 'pieces'),
  },
  'long-talk-keys': {
    says: 'keys in a long talk / in an empty one',
    limit: LIMITS.longTalkKeyRatio,
    seconds: 240,
    measure: async ({ part, feedBrowser }) => measureLongTalk(await feedBrowser(), await part('chat'), 'keys'),
  },
  'prepared-swipe': {
    says: 'first frame of a swipe, prepared / unprepared',
    limit: LIMITS.preparedFrameRatio,
    seconds: 180,
    measure: async (stage) => (await firstFrames(stage)).prepared,
  },
  'first-frame': {
    says: 'first frame, unprepared / bare video',
    limit: LIMITS.firstFrameRatio,
    seconds: 180,
    measure: async (stage) => (await firstFrames(stage)).unprepared,
  },
  'feed-start': {
    says: 'start to the first frame of the feed / bare page with a video',
    limit: LIMITS.feedStartRatio,
    seconds: 180,
    measure: async (stage) => (await feed(stage)).start,
  },
  'signed-in-start': {
    says: 'start to the first frame of the feed, signed in / as a guest',
    limit: LIMITS.signedInStartRatio,
    seconds: 120,
    // Asks for two contexts, one after the other, since a signed-in visitor and a guest are
    // compared.
    measure: async ({ app, feedBrowser }) => measureSignedInStart(await feedBrowser(), await feedBrowser(), app),
  },
  'open-episode': {
    says: 'tap to the first frame of the episode, prepared / unprepared',
    limit: LIMITS.openEpisodeRatio,
    seconds: 180,
    measure: async (stage) => (await feed(stage)).openEpisode,
  },
  'danmaku-frames': {
    says: 'frames with 60 danmaku / bare page',
    limit: LIMITS.frameTimeRatio,
    seconds: 120,
    measure: async ({ part, bare, feedBrowser }) =>
      measureSwiping(await feedBrowser(), `${await part('player')}?danmaku=60`, await bare()),
  },
  'swipe-frames': {
    says: 'frames while 30 cards are swiped / bare page',
    limit: LIMITS.frameTimeRatio,
    seconds: 120,
    measure: async ({ app, bare, feedBrowser }) => measureSwiping(await feedBrowser(), app, await bare()),
  },
  'swipe-script': {
    says: 'script of a swipe with 300 cards / with 10',
    limit: LIMITS.swipeScriptRatio,
    seconds: 120,
    measure: async ({ app, launch }) => measureSwipeScript(await launch(), app),
  },
  'known-chat': {
    says: 'opening a known chat, answers 3 s late / in time',
    limit: LIMITS.heldChatRatio,
    seconds: 180,
    // This row, messages-tab and me-tab share one measurement and differ in the tab, the user and
    // the selector of the rows.
    measure: async ({ app, feedBrowser }) =>
      measureTabOpening(await feedBrowser(), app, { tab: 'create', as: 'linwan', rows: '.chat-row' }),
  },
  'messages-tab': {
    says: 'opening the messages after a restart, answers 3 s late / in time',
    limit: LIMITS.heldMessagesRatio,
    seconds: 180,
    measure: async ({ app, feedBrowser }) =>
      measureTabOpening(await feedBrowser(), app, { tab: 'message', as: 'linwan', rows: '.hub-row' }),
  },
  'quiet-polls': {
    says: 'changes on the page while a thread asks for messages that nobody has written',
    limit: LIMITS.quietPollChanges,
    seconds: 90,
    measure: async ({ app, feedBrowser }) => measureQuietPolls(await feedBrowser(), app),
  },
  'me-tab': {
    says: 'opening my works after a restart, answers 3 s late / in time',
    limit: LIMITS.heldMineRatio,
    seconds: 180,
    measure: async ({ app, feedBrowser }) =>
      measureTabOpening(await feedBrowser(), app, { tab: 'me', as: 'sangyu', rows: '.work-row .work-card' }),
  },
  'me-scrolling': {
    says: 'script of 200 scroll events among 200 stories / among 20',
    limit: LIMITS.mineScrollRatio,
    seconds: 120,
    // Hands over the function itself, not an opened browser. The measurement calls it twice,
    // because the app shows the works it had last, and the 20 stories of the first half mustn't
    // turn up among the 200 of the second.
    measure: ({ app, feedBrowser }) => measureMineScrolling(feedBrowser, app),
  },
  'me-layout': {
    says: 'first layout of 200 stories / with all that nobody sees',
    limit: LIMITS.mineLayoutRatio,
    seconds: 60,
    // One context is enough here: both halves use the same page, and the style that makes all rows
    // visible is added after the first half. A result near 1 means that skipping unseen rows saves
    // nothing.
    measure: async ({ app, feedBrowser }) => measureMineLayout(await feedBrowser(), app),
  },
  profile: {
    says: 'opening a profile from a search, answers 3 s late / in time',
    limit: LIMITS.heldProfileRatio,
    seconds: 180,
    measure: async ({ app, feedBrowser }) => measureProfile(await feedBrowser(), app),
  },
  'share-panel': {
    says: 'opening the share panel, answers 3 s late / in time',
    limit: LIMITS.heldShareRatio,
    seconds: 180,
    measure: async ({ app, feedBrowser }) => measureSharing(await feedBrowser(), app),
  },
  'first-sentence': {
    says: 'first spoken sentence / bare audio element',
    limit: LIMITS.firstSentenceRatio,
    seconds: 120,
    measure: async (stage) => (await speech(stage)).first,
  },
  'next-sentence': {
    says: 'pause before the next sentence / bare audio element',
    limit: LIMITS.nextSentenceRatio,
    seconds: 120,
    measure: async (stage) => (await speech(stage)).next,
  },
  recording: {
    says: 'tap on record to the first level / bare microphone',
    limit: LIMITS.firstLevelRatio,
    seconds: 90,
    // Takes launch options, because the false microphone has to be set up when the browser starts.
    measure: ({ app, options }) => measureFirstLevel(options, app),
  },
  'stored-voice': {
    says: 'storing three minutes of voice / decoding them',
    limit: LIMITS.storingRatio,
    seconds: 180,
    measure: ({ app, feedBrowser }) => measureStoring(feedBrowser, app),
  },
  'chat-memory': {
    says: 'memory after 20 changes of chat / after 5',
    limit: LIMITS.chatMemoryRatio,
    seconds: 180,
    measure: ({ app, options }) => measureChatSwitching(options, app),
  },
  'promo-wizard': {
    says: 'opening the promo wizard on 40 assets / on 4',
    limit: LIMITS.promoOpeningRatio,
    seconds: 240,
    // Of ten rounds the first is thrown away, as the code is still being loaded then. The medians
    // of the other nine are divided.
    measure: async ({ app, feedBrowser }) => measurePromoOpening(await feedBrowser(), app),
  },
  'promo-memory': {
    says: 'memory after 60 pictures for a promo video / after 10',
    limit: LIMITS.promoMemoryRatio,
    seconds: 240,
    // Needs a browser of its own, whose whole memory is read. The pictures add up: five assets
    // with two candidates make 10, and 25 more assets bring them to 60, so 30 of the 40 assets are
    // used.
    measure: ({ app, options }) => measurePromoPictures(options, app),
  },
  'lively-premiere': {
    says: 'frames of a premiere with 20 events a second / without',
    limit: LIMITS.livelyFilmRatio,
    seconds: 120,
    // The film alone is measured first, on the same page. Fixed waits and frame counting take
    // about 31 seconds of the 120.
    measure: async ({ app, feedBrowser }) => measureLivelyFilm(await feedBrowser(), app),
  },
  'late-events': {
    says: 'work of 200 events after 5,000 / after 50',
    limit: LIMITS.lateEventRatio,
    seconds: 180,
    // Two evenings run one after the other. Each waits 22 seconds and then five times 6, so at
    // least 104 of the 180 seconds go by in waiting. Longer waits or more rounds need a larger
    // allowance.
    measure: async ({ app, feedBrowser }) => measureLateEvents(await feedBrowser(), app),
  },
  'premiere-heap': {
    says: 'heap after 5,000 events / after 500',
    limit: LIMITS.eveningHeapRatio,
    seconds: 180,
    // The same page is read twice, after 500 events and after 4,500 more. Garbage is collected
    // before either reading, so what counts is what the page still holds.
    measure: async ({ app, calmBrowser }) => measureEveningHeap(await calmBrowser(), app),
  },
  'late-guest': {
    says: 'first picture to the newest danmaku, 5,000 events late',
    limit: LIMITS.lateGuestSeconds,
    unit: ' s',
    seconds: 60,
    // Seconds and not a ratio: 1,500 ms from the moment the danmaku layer is there to the first
    // danmaku gives 1.5.
    measure: async ({ app, feedBrowser }) => measureLateGuest(await feedBrowser(), app),
  },
  'ticket-to-lobby': {
    says: 'tap on a ticket to the lobby, its three answers held / their time alone',
    limit: LIMITS.lobbyRatio,
    seconds: 90,
    measure: async ({ app, feedBrowser }) => measureWayToLobby(await feedBrowser(), app),
  },
  headphones: {
    says: 'longest task while the lobby opens, with headphones / without',
    limit: LIMITS.headphonesRatio,
    seconds: 180,
    // Gets the function that opens browsers, as me-scrolling does, while ticket-to-lobby gets one
    // context already open.
    measure: ({ app, feedBrowser }) => measureHeadphones(feedBrowser, app),
  },
  'video-memory': {
    says: 'memory after 100 videos / after 20',
    limit: LIMITS.videoMemoryRatio,
    seconds: 300,
    // Gets launch options instead of a context, like the other rows about memory.
    measure: async ({ part, options }) => measureMemory(options, await part('player')),
  },
}
