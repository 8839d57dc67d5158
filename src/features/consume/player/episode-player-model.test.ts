/*
 * Checks the player model built from partial facts, each laid over an available release in the
 * app. Fields that a row doesn't name are not compared.
 */
import { expect, it } from 'vitest'
import { buildEpisodePlayerModel } from './episode-player-model'

const rain = { releaseId: 'rain', host: 'app', resourceAvailability: 'available' } as const
const episodeIds = ['a', 'b', 'c']

// The id is trimmed before the search, so b is found at index 1 and becomes episode 2. The unknown
// x gives -1 + 1 = 0, which is raised to 1.
it.each([
  [
    { episodeIds, episodeId: ' b ' },
    { episodeId: 'b', episode: 2, episodeTotal: 3, message: null },
  ],
  [
    { episodeIds, episodeId: 'x' },
    { episodeId: 'x', episode: 1, episodeTotal: 3 },
  ],
  [
    { episode: 7, episodeTotal: 20, message: '稍后再来' },
    { episode: 7, episodeTotal: 20, message: '稍后再来' },
  ],
  [{ host: 'browser' }, { message: 'H5 仅提供预览承接，完整播放请打开 App' }],
  [{ resourceAvailability: 'unavailable' as const }, { message: '播放资源不可用' }],
  [{ resourceAvailability: 'deleted' as const }, { message: '作品已下架' }],
])('makes of %j a player that shows %j', (known, shown) => {
  expect(buildEpisodePlayerModel({ ...rain, ...known })).toMatchObject(shown)
})
