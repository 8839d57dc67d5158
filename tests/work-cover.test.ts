import { expect, it } from 'vitest'
import { openApp } from './support/app'
import { seeInPassing } from './support/passing-words'

const DRAMA = 'finished-red-lantern-asset'

it('has a cover drawn whose first request was lost, pays for it once, and takes it only on a yes', async () => {
  const path = `/pages/me/drama-publish-editor?dramaId=${DRAMA}`
  const { page, service } = await openApp({ as: 'heqingshan', path })
  await service.call('POST', '/dev/interviewer', { pace: 0.1 })
  const points = async () => ((await service.call('GET', '/dev/points')) as { heqingshan: number }).heqingshan
  const tap = (name: string) => page.getByRole('button', { name, exact: true }).tap()
  const pointsBefore = await points()

  await service.fail({ path: `/api/v1/dramas/${DRAMA}/cover:generate`, does: 'drop-request' })
  await tap('AI推荐')
  await page.getByText('本次最高应付 30 积分，确认生成新的封面候选吗？').waitFor()
  await seeInPassing(page, '封面生成结果暂未确认', () => tap('确认生成'))
  await service.clearFaults()
  await page.reload()
  await tap('AI推荐')
  await tap('确认重试')

  const candidate = page.getByAltText('AI 封面候选')
  await candidate.waitFor()
  expect(pointsBefore - (await points())).toBe(30)
  const isDrawnByAi = page.getByText('本封面由AI创作生成。')
  expect(await isDrawnByAi.count()).toBe(0)
  await tap('使用这张')
  await isDrawnByAi.waitFor()
  expect(await candidate.count()).toBe(0)
})
