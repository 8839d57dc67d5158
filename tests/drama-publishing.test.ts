/*
 * Takes the owner's side of a drama from finished to published, taken down and published again.
 * The page shows a status and a set of buttons, and nearly every test reads one or both after
 * pushing the drama on, by taps or through the development endpoints of the test server. Two flows
 * run again with realLife set, so they wait for states and settled pages rather than count on
 * speed. Lost requests, scheduled releases and the renewal of the right to watch have tests of
 * their own.
 */
import { existsSync } from 'node:fs'
import type { Locator } from 'playwright-core'
import { expect, it } from 'vitest'
import { tapAfterSheet } from './support/after-sheet'
import { openApp } from './support/app'
import { seeInPassing } from './support/passing-words'

const OWNER = 'heqingshan'
const APPROVED = 'finished-well-water-asset'
/** A control appears together with its page. */
const PREMIERE = existsSync('src/pages/launch/conference-apply.vue') ? ['申请首映礼'] : []
const pathOf = (dramaId: string) => `/pages/me/drama-publish-detail?dramaId=${dramaId}`

/** What its owner may tap. */
const readActions = (screen: Locator) =>
  screen
    .locator('button:not(:disabled, [aria-label="返回"])')
    .evaluateAll((buttons) =>
      buttons.map((button) =>
        (button.getAttribute('aria-label') ?? button.textContent ?? '').replace(/《.*》/, '').trim(),
      ),
    )

it('shows for each status what may be done, and nothing else', async () => {
  const { page } = await openApp({ as: OWNER, path: pathOf('finished-red-lantern-asset') })
  // Drama, status and buttons in the order in which they stand on the page; toEqual compares the
  // order too. PREMIERE adds nothing as long as its page doesn't exist.
  const rows: [string, string, string[]][] = [
    ['finished-red-lantern-asset', '待发布', ['播放', '编辑']],
    ['finished-last-lesson-asset', '审核中', ['播放']],
    ['finished-night-market-asset', '审核未通过', ['播放', '编辑']],
    [APPROVED, '审核通过', ['播放', '正式发布', ...PREMIERE]],
    ['finished-new-year-train-asset', '已设置发布', ['播放']],
    ['drama-ferryman-asset', '已发布 · 公开发布', ['分享视频', '播放', '下架作品', '编辑']],
    ['finished-plum-rain-asset', '已下架修改已通过，待重新发布', ['播放', '编辑', '重新发布']],
    ['finished-old-photo-asset', '已下架', ['播放']],
    ['finished-paper-boat-asset', '审核通过', ['播放', '正式发布', ...PREMIERE]],
  ]
  for (const [dramaId, status, actions] of rows) {
    // Only the hash changes, so the app stays loaded and puts one page on top of another.
    await page.evaluate((path) => window.location.assign(`#${path}`), pathOf(dramaId))
    // Leaves out pages that are still moving or lie inert below, and takes the newest of the rest.
    const shown = page.locator('.page-stack:not(.is-changing) .page-frame:not([inert]) .owned-drama').last()
    await shown.locator('.owned-drama__title').waitFor()
    await expect.poll(() => shown.locator('.owned-drama__status').textContent()).toBe(status)
    // The id stands on both sides so that a failure names its drama. Buttons are read once, after
    // the status is right; a label such as 播放《红灯笼》 would read 播放.
    expect([dramaId, await readActions(shown)]).toEqual([dramaId, actions])
  }
})

/**
 * The first entry leaves realLife undefined, and server merely completes the title.
 */
const SERVERS = [{ server: 'at its best' }, { server: 'far away', realLife: 3 }]

it.each(SERVERS)('leads a finished drama through its review with a server $server', async ({ realLife }) => {
  const { page, service } = await openApp({ realLife, as: OWNER, path: pathOf('finished-red-lantern-asset') })
  await service.call('POST', '/dev/interviewer', { pace: 0.1 })
  const status = page.locator('.owned-drama__status')
  // Pages and sheets lie over one another and can repeat a name, so the last match is the one on
  // top.
  const tap = (name: string) => tapAfterSheet(page.getByRole('button', { name }).last())
  const settled = () => page.locator('.page-stack:not(.is-changing)').waitFor()

  /** Goes through the steps, and back to the drama. */
  async function handIn(title: string, steps: number, submit: string): Promise<void> {
    await tap('编辑')
    await tap('下一步')
    // The name field must belong to the page that has arrived, not to one that is sliding away.
    await settled()
    await page.getByLabel('视频名').last().fill(title)
    // The first two steps are already done by 编辑 and 下一步. With three steps this taps once more;
    // with two it doesn't run at all.
    for (let step = 3; step <= steps; step += 1) await tap('下一步')
    await settled()
    await tap(submit)
    await page.getByRole('button', { name: '已提交审核' }).last().waitFor()
    // One way back for each step taken, with a pause until the page stands still, since a tap
    // during the change could hit the wrong page.
    for (let step = 1; step <= steps; step += 1) {
      await tap('返回')
      await settled()
    }
  }
  const review = async (shown: string) => {
    // Gives the review time to finish. The reload then fetches the outcome, so the check doesn't
    // depend on the open page noticing it.
    await page.waitForTimeout(2200)
    await page.reload()
    await expect.poll(() => status.textContent()).toBe(shown)
  }

  // The two calls with three steps differ in the title alone: with 红灯笼不通过 the review ends in a
  // refusal, with 红灯笼 in an approval.
  await handIn('红灯笼不通过', 3, '保存并提交')
  // On a busy machine the review is over before the way back is.
  await expect.poll(() => status.textContent()).toMatch(/^审核(中|未通过)$/)
  await review('审核未通过')
  await page.getByText('视频名和内容不符，请修改后重新提交').waitFor()
  await handIn('红灯笼', 3, '保存并提交')
  await review('审核通过')
  await tap('正式发布')
  await tap('确认发布安排')
  await expect.poll(() => status.textContent()).toBe('已发布 · 公开发布')
  await handIn('红灯笼与账本', 2, '提交修改审核')
  await expect.poll(() => status.textContent()).toMatch(/^已发布 · 公开发布(修改审核中)?$/)
  await review('已发布 · 公开发布')
  // The status reads the same before and after this review, so the new title is the proof that the
  // change went through.
  await page.getByRole('heading', { name: '红灯笼与账本' }).waitFor()
})

it.each(SERVERS)('publishes a drama, takes it down and brings it back with a server $server', async ({ realLife }) => {
  const { page, service } = await openApp({ realLife, as: OWNER, path: pathOf(APPROVED) })
  const screen = page.locator('.owned-drama')
  const status = page.locator('.owned-drama__status')
  const tap = (name: string) => page.getByRole('button', { name }).last().tap()

  // The request gets lost on its way, and the page can't tell whether the drama was published.
  await service.fail({ path: `/api/v1/dramas/${APPROVED}/release-mode`, does: 'drop-request' })
  await tap('正式发布')
  await tap('确认发布安排')
  await page.getByText('发布状态待确认，请刷新详情核对后再继续。').waitFor()
  // While the outcome is open, publishing again must not be offered; the one action left is to
  // look again.
  await expect.poll(() => readActions(screen)).toEqual(['刷新详情'])

  // Three minutes later the request can't be on its way any more.
  await page.clock.install({ time: await page.evaluate(() => Date.now()) })
  // Moves the page's clock on from its own present time, without three minutes of waiting.
  await page.clock.fastForward('03:00')
  // Has to come before the next attempt, which would be lost like the first one.
  await service.clearFaults()
  await tap('刷新详情')
  await expect.poll(() => readActions(screen)).toContain('正式发布')
  // This time the server does publish and just the answer is lost, once. The page has to find out
  // by itself and end up as published.
  await service.fail({ path: `/api/v1/dramas/${APPROVED}/release-mode`, does: 'drop-answer', times: 1 })
  await tap('正式发布')
  await tap('确认发布安排')
  await expect.poll(() => status.textContent()).toBe('已发布 · 公开发布')
  expect(await readActions(screen)).toEqual(['分享视频', '播放', '下架作品', '编辑'])

  await tap('下架作品')
  await tap('确认下架')
  await expect.poll(() => status.textContent()).toContain('已下架')
  await tap('重新发布')
  // The same name twice: first the button on the page, then the one that confirms, which last()
  // finds on top.
  await tap('重新发布')
  await expect.poll(() => status.textContent()).toBe('已发布 · 公开发布')
})

it('puts a drama online when its time has come', async () => {
  const { page, service } = await openApp({ as: OWNER, path: pathOf(APPROVED) })
  await page.getByRole('button', { name: '正式发布' }).tap()
  await page.getByRole('radio', { name: '1 小时后' }).tap()
  const confirm = page.getByRole('button', { name: '确认发布安排' })
  // The confirmation passes quickly, so it is watched from before the tap.
  await seeInPassing(page, '已设置定时发布', () => confirm.tap())
  const status = page.locator('.owned-drama__status')
  await expect.poll(() => status.textContent()).toBe('已设置发布')
  // Stands in for the hour that would have to go by.
  await service.call('POST', '/dev/dramas', { publishNow: APPROVED })
  await page.reload()
  await expect.poll(() => status.textContent()).toBe('已发布 · 公开发布')
})

it('plays on in the same second when the leave to watch has ended, and stays paused', async () => {
  const { page, service } = await openApp({ as: OWNER, path: pathOf(APPROVED) })
  // Set before playback begins, so that the first leave is already a short one.
  await service.call('POST', '/dev/dramas', { leaseSeconds: 8 })
  await page.getByRole('button', { name: /播放/ }).tap()
  // One reading of everything that is compared. A readyState above 2 means that there is data to
  // play on with, not just the current frame.
  const readVideo = () =>
    page.locator('.owner-preview video').evaluate((video: HTMLVideoElement) => ({
      id: video.id,
      seconds: video.currentTime,
      isPaused: video.paused,
      isReady: video.readyState > 2,
    }))
  // A renewal shows itself by a new id on the video. The state is read before it, and again once
  // the new video is ready.
  const afterRenewal = async () => {
    const before = await readVideo()
    await expect.poll(async () => (await readVideo()).id, { timeout: 10_000 }).not.toBe(before.id)
    await expect.poll(async () => (await readVideo()).isReady).toBe(true)
    return { before, after: await readVideo() }
  }
  // Beyond nine seconds the first leave of eight has already run out, so playback has come through
  // one renewal before the next is measured.
  await expect.poll(async () => (await readVideo()).seconds, { timeout: 20_000 }).toBeGreaterThan(9)
  const played = await afterRenewal()
  expect(played.after.isPaused).toBe(false)
  // With 10 seconds before, the new video has to stand between 9.5 and 16: it may not start over,
  // and the time spent waiting for the renewal is allowed for.
  expect(played.after.seconds).toBeGreaterThan(played.before.seconds - 0.5)
  expect(played.after.seconds).toBeLessThan(played.before.seconds + 6)

  await page.locator('.owner-preview video').evaluate((video: HTMLVideoElement) => video.pause())
  const { before, after } = await afterRenewal()
  expect(after.isPaused).toBe(true)
  // Paused, the position has no reason to move in either direction, so the margin is much smaller
  // than above.
  expect(Math.abs(after.seconds - before.seconds)).toBeLessThan(0.3)
})

it('leads whoever looks for their dramas to their works', async () => {
  const { page } = await openApp({ as: OWNER, path: '/pages/me/my-dramas?dramaId=d1' })
  // The id from the old address is kept and also passed on as assetId, beside the tab that is to
  // open.
  await expect.poll(() => page.url()).toContain('#/pages/me/mine-home?dramaId=d1&tab=dramas&assetId=d1')
})
