/*
 * Fills `localStorage` to the brim and checks that a story can still be begun, money withdrawn and
 * a film ordered. The storage is filled after the page has opened, so whatever the task itself
 * wants to store finds no room.
 */
import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { tapAfterSheet } from './support/after-sheet'
import { openApp } from './support/app'
import { openNewTalk } from './support/create-tab'

/**
 * A number for each episode that somebody has watched, until the phone's storage has no room for one more. It has given up its
 * cached pages long ago.
 */
const watchForTenYears = (page: Page): Promise<number> =>
  page.evaluate(() => {
    for (const key of Object.keys(localStorage)) if (key.startsWith('lumo.cache.')) localStorage.removeItem(key)
    let episodes = 0
    // Long keys fill the storage quickly, short ones use up what is left. At five digits a long
    // entry takes 78 characters and a short one 42, so a gap of 60 refuses the first but takes the
    // second.
    for (const length of [36, 0]) {
      // The count runs on from the long keys to the short ones. A refused number isn't counted and
      // is tried again with the short key, so each key is new.
      for (; ; episodes += 1) {
        try {
          localStorage.setItem(`lumo.playback.progress.sequence.${episodes}.${'e'.repeat(length)}`, '"12"')
        } catch {
          break
        }
      }
    }
    return episodes
  })

it('lets somebody who has watched for ten years begin a story', async () => {
  const { page, say } = await openNewTalk({ road: 'buttons' })
  // Makes sure that the storage really took entries: if the first write was refused, the count
  // would be 0 and the rest would prove little.
  expect(await watchForTenYears(page)).toBeGreaterThan(10_000)
  for (const text of ['我想讲讲我外婆，她在灯笼巷修伞。', '她撑着一把红伞来接我。', '那把伞总是往我这边歪。'])
    await say(text)
  for (const step of ['确认故事方向', '生成故事背景', '确认故事背景', '生成人物侧写']) {
    await tapAfterSheet(page.getByRole('button', { name: step, exact: true }))
  }
  await page.getByRole('button', { name: '确认人物侧写', exact: true }).waitFor()
})

it('lets them withdraw money', async () => {
  const { page } = await openApp({ as: 'linwan', path: '/pages/me/earnings-center' })
  await page.getByRole('heading', { name: '收益中心' }).waitFor()
  await watchForTenYears(page)
  await page.getByRole('button', { name: '申请提现', exact: true }).last().tap()
  await page.getByRole('button', { name: /^¥100 / }).tap()
  await page.getByRole('button', { name: '提交申请', exact: true }).last().tap()
  await expect.poll(() => page.url()).toContain('withdraw-record-detail?id=')
})

it('lets them order a film', async () => {
  const path = '/pages/consume/novel-detail?releaseId=told-sewing-machine'
  const { page, service } = await openApp({ as: 'heqingshan', path, pose: { wallet: 'pays' } })
  await service.call('POST', '/dev/finance', { funding: 'multi' })
  const press = (name: string) => page.getByRole('button', { name, exact: true }).tap()
  await page.getByRole('button', { name: '做成视频', exact: true }).waitFor()
  await watchForTenYears(page)
  await press('做成视频')
  await page.getByRole('radio', { name: '标准定制，预计7集' }).tap()
  await page.getByRole('radio', { name: '微信支付' }).tap()
  await press('立即购买')
  await expect.poll(() => page.getByText('已付款').count()).toBeGreaterThan(0)
})
