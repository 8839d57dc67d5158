/*
 * Runs the player page's setup against a posed server and plays it by hand. `openPlayerApp` comes
 * first, since the page's requests are answered from its table. `openPlayerPage` then returns once
 * the first loading has had time, and its helpers report frames and endings as a video surface
 * would.
 */
import { vi } from 'vitest'
import type { VNode } from 'vue'
import { usePlayerPage } from '@/features/consume/use-player-page'
import { playAt, sampleEpisode } from './episode-playback'
import { sampleEntry } from './home-feed'
import { openFeedApp, type FeedReply } from './home-page'
import { openPageSetup } from './page-setup'

export const EPISODES = ['e1', 'e2', 'e3', 'e4', 'e5']

export const descriptorPath = (episodeId: string): string =>
  `/api/v1/releases/rain/episodes/${episodeId}/playback-descriptor`

/**
 * The changes replace whole fields: a new `consumptionCapability` has to bring its episode ids
 * along.
 */
export function releaseOf(changes: object = {}): FeedReply {
  const consumptionCapability = { kind: 'drama', state: 'ready', componentIds: EPISODES, episodeCount: 5 }
  const publicContentCard = { ...sampleEntry('rain').publicContentCard, title: '雨夜归人' }
  return { data: { publicContentCard, consumptionCapability, publishedAt: null, ...changes } }
}

/** The app with a server that has a drama of five episodes, "rain". Somebody is signed in. Needs fake timers. */
export function openPlayerApp() {
  const app = openFeedApp()
  const { answers } = app.server
  answers['GET /api/v1/releases/rain'] = () => releaseOf()
  // Answers are functions, so each request gets a newly made episode.
  for (const name of EPISODES) answers[`GET ${descriptorPath(name)}`] = () => ({ data: sampleEpisode({ name }) })
  answers['POST /api/v1/reading-progress'] = () => ({ data: { data: { revision: 1 } } })
  app.signIn('u1')
  return app
}

/** Opens the third episode, or what the query names. It draws nothing, unless `draw` says so. */
export async function openPlayerPage(
  query: Record<string, string> = {},
  draw?: (player: ReturnType<typeof usePlayerPage>) => VNode | null,
) {
  // The query is spread last, so it can override the release as well as the episode.
  const page = openPageSetup(usePlayerPage, { releaseId: 'rain', episodeId: 'e3', ...query }, draw)
  await vi.advanceTimersByTimeAsync(1000)
  const { playback, model } = page.result
  return {
    ...page,
    player: page.result,
    // Reports the frame before the position, then gives the page 300 ms to react. Without a
    // surface no frame is reported.
    async watch(seconds: number) {
      playback.surface.value?.handlers.framePresented(seconds)
      playAt(playback, seconds)
      await vi.advanceTimersByTimeAsync(300)
    },
    async end() {
      playback.surface.value?.handlers.ended()
      await vi.advanceTimersByTimeAsync(1000)
    },
    shown: () => [model.value?.title, model.value?.episodeId, playback.snapshot.value.descriptorState.status].join(' '),
    told: () => [playback.snapshot.value.message, playback.snapshot.value.canRetry],
  }
}

export type PlayerPage = Awaited<ReturnType<typeof openPlayerPage>>
