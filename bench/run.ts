import { join } from 'node:path'
import vue from '@vitejs/plugin-vue'
import { chromium } from 'playwright-core'
import { build } from 'vite'
import { findChromium } from '../tools/chromium'
import { previewProduction } from '../tools/production-preview'
import { measureLongTalk } from './chat'
import { measureChatOpening, measureChatSwitching } from './chat-visits'
import { measureCommentScrolling } from './comments'
import { measureFeed } from './feed'
import { measureFirstFrames } from './first-frames'
import { measureFirstScripts } from './first-scripts'
import { measureHeap } from './heap'
import { LIMITS } from './limits'
import { measureMemory } from './memory'
import { measureOpening } from './opening'
import { measureLongestTask } from './sheets'
import { VIDEO_PLAYS } from './shown-video'
import { measurePromoOpening, measurePromoPictures } from './promo'
import { measureChapterLayout, measureTurnLayouts } from './reader'
import { measureFirstLevel } from './recording'
import { measureReopening } from './reopening'
import { measureSharing } from './sharing'
import { measureSpeech } from './speech'
import { measureStart } from './start'
import { measureSwipeScript } from './swipe-script'
import { measureSwiping } from './swiping'
import { measureStoring } from './telling'

// Frames as fast as they come: at 60 a second, most of what is measured here would take exactly one frame.
const FLAGS = ['--disable-gpu-vsync', '--disable-frame-rate-limit']

// A page that never opens would keep everybody waiting.
setTimeout(() => {
  console.log('✗ The measurements did not end')
  process.exit(1)
}, 600_000).unref()

const app = await previewProduction('phone')
await build({
  root: 'bench/bare',
  base: '/bare/',
  configFile: false,
  logLevel: 'warn',
  plugins: [vue()],
  build: { outDir: join(app.folder, 'bare'), emptyOutDir: true, target: 'es2022' },
})
process.env.LUMO_API_BASE_URL = app.origin
await build({
  mode: 'phone',
  base: '/kit/',
  logLevel: 'warn',
  build: {
    outDir: join(app.folder, 'kit'),
    emptyOutDir: true,
    rolldownOptions: {
      input: ['bench/kit/index.html', 'bench/player/index.html', 'bench/reader/index.html', 'bench/chat/index.html'],
      // The server has it.
      external: ['/dev/posed-phone.js'],
    },
  },
})
const kit = `${app.origin}/kit/bench/kit/index.html`
const player = `${app.origin}/kit/bench/player/index.html`
const reader = `${app.origin}/kit/bench/reader/index.html`
const chat = `${app.origin}/kit/bench/chat/index.html`
const bare = `${app.origin}/bare/index.html`
const options = await findChromium()
const browser = await chromium.launch({ ...options, args: FLAGS })
// Compiled code counts in the heap and grows for minutes. Without it, only what the app keeps is left.
const interpreter = await chromium.launch({ ...options, args: [...FLAGS, '--js-flags=--jitless'] })
let hasPassed = true

function report(name: string, value: number, limit: number, unit = ''): void {
  const isWithin = value <= limit
  hasPassed &&= isWithin
  console.log(`${isWithin ? '✓' : '✗'} ${name}: ${value.toFixed(2)}${unit} (limit ${limit}${unit})`)
}

const context = await browser.newContext({ viewport: { width: 390, height: 844 } })
const calmContext = await interpreter.newContext()
report(
  'script up to the first page',
  await measureFirstScripts(context, app.origin),
  LIMITS.firstScriptKilobytes,
  ' KB',
)
report('start to first page / bare Vue page', await measureStart(context, app.origin, bare), LIMITS.startRatio)
report('opening a page / swapping a component', await measureOpening(context, app.origin, bare), LIMITS.openPageRatio)
report('opening the share sheet', await measureLongestTask(context, kit, '分享面板'), LIMITS.longestTaskMs, ' ms')
report('opening a confirm dialog', await measureLongestTask(context, kit, '确认弹窗'), LIMITS.longestTaskMs, ' ms')
report('scrolling a thousand comments', await measureCommentScrolling(context, kit), LIMITS.longestTaskMs, ' ms')
report('a story reopened while the service is slow', await measureReopening(context, app.origin), LIMITS.reopeningRatio)
report('heap after 200 pages / after 20', await measureHeap(calmContext, app.origin), LIMITS.heapRatio)

// Videos are measured alone, and at the usual pace.
await Promise.all([browser.close(), interpreter.close()])
const screen = await chromium.launch(options)
const videoContext = await screen.newContext({ viewport: { width: 390, height: 844 } })
// The welcome page comes once a day.
await videoContext.addInitScript(`localStorage.setItem('lumo.app.startup.lastShownAt', '"' + Date.now() + '"')`)
report(
  'laying out a chapter / its text in a bare element',
  await measureChapterLayout(videoContext, reader),
  LIMITS.chapterRatio,
)
report('layouts while a page is dragged and turned', await measureTurnLayouts(videoContext, reader), LIMITS.turnLayouts)
const longTalk = await measureLongTalk(videoContext, chat)
report('a piece of a reply in a long talk / in a short one', longTalk.pieceRatio, LIMITS.longTalkPieceRatio)
report('a key in a long talk / in an empty one', longTalk.keyRatio, LIMITS.longTalkKeyRatio)
const page = await videoContext.newPage()
report(
  'script up to the first playing video',
  await measureFirstScripts(videoContext, app.origin, VIDEO_PLAYS),
  LIMITS.firstScriptKilobytes,
  ' KB',
)
const firstFrames = await measureFirstFrames(page, player)
report('first frame of a swipe, prepared / unprepared', firstFrames.prepared, LIMITS.preparedFrameRatio)
report('first frame, unprepared / bare video', firstFrames.unprepared, LIMITS.firstFrameRatio)
const feed = await measureFeed(page, app.origin, bare)
report('start to the first frame of the feed / bare page with a video', feed.start, LIMITS.feedStartRatio)
report('tap to the first frame of the episode, prepared / unprepared', feed.openEpisode, LIMITS.openEpisodeRatio)
report(
  'frames with 60 danmaku / bare page',
  await measureSwiping(page, `${player}?danmaku=60`, bare),
  LIMITS.frameTimeRatio,
)
report(
  'frames while 30 cards are swiped / bare page',
  await measureSwiping(page, app.origin, bare),
  LIMITS.frameTimeRatio,
)
report(
  'script of a swipe with 300 cards / with 10',
  await measureSwipeScript(screen, app.origin),
  LIMITS.swipeScriptRatio,
)
report(
  'opening a known chat, answers 3 s late / in time',
  await measureChatOpening(videoContext, app.origin),
  LIMITS.heldChatRatio,
)
report(
  'opening the share panel, answers 3 s late / in time',
  await measureSharing(videoContext, app.origin),
  LIMITS.heldShareRatio,
)
const speech = await measureSpeech(videoContext, app.origin)
report('first spoken sentence / bare audio element', speech.first, LIMITS.firstSentenceRatio)
report('pause before the next sentence / bare audio element', speech.next, LIMITS.nextSentenceRatio)
report(
  'tap on record to the first level / bare microphone',
  await measureFirstLevel(options, app.origin),
  LIMITS.firstLevelRatio,
)
report(
  'storing three minutes of voice / decoding them',
  await measureStoring(videoContext, app.origin),
  LIMITS.storingRatio,
)
report(
  'memory after 20 changes of chat / after 5',
  await measureChatSwitching(options, app.origin),
  LIMITS.chatMemoryRatio,
)
report(
  'opening the promo wizard on 40 assets / on 4',
  await measurePromoOpening(videoContext, app.origin),
  LIMITS.promoOpeningRatio,
)
report(
  'memory after 60 pictures for a promo video / after 10',
  await measurePromoPictures(options, app.origin),
  LIMITS.promoMemoryRatio,
)
report('memory after 100 videos / after 20', await measureMemory(options, player), LIMITS.videoMemoryRatio)

await screen.close()
await app.close()
process.exit(hasPassed ? 0 : 1)
