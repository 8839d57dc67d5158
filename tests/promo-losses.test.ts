/*
 * Loses requests or answers at the steps that cost points or fix a choice, and lets the creator go
 * on with what the screen offers. The points spent, as the server counts them, show whether a
 * repeated step was charged again. One test also compares the keys of the repeated orders, and the
 * last one loses the saving of a draft.
 */
import { expect, it } from 'vitest'
import { PICTURE_POINTS, VIDEO_POINTS } from '../service/promo/spending'
import { openWizard, readProductions, type OpenedWizard } from './support/promo-wizard'

const PHOTO = 'service/promo/pictures/files/suyun-young.webp'

it.each(['drop-request', 'drop-answer'] as const)(
  'lets the creator go on after each step was lost once (%s), and charges nothing twice',
  async (does) => {
    const app = await openWizard()
    const { page, service, named } = app
    await service.call('POST', '/dev/promos', { pace: 0.05 })
    await app.begin()
    await app.stage.waitFor()
    const [production] = await readProductions(app)

    /** Loses every try until one has reached the app as a failure, then does what the screen offers until it is through. */
    async function lose(step: string, begin: () => Promise<void>, end: () => ReturnType<typeof named>): Promise<void> {
      // Built when a step begins, from the production read above, so the fault hits this step
      // alone and the others go through.
      const path = `/api/v2/promo-creations/${production?.id}/asset-workbench${step}`
      await service.fail({ path, method: 'POST', does })
      // The wait is set up before the step begins, as the failure may come at once. Faults are
      // lifted only after it, so at least one try is truly lost.
      const failure = page.waitForEvent('requestfailed', (request) => request.url().endsWith(step))
      await begin()
      await failure
      await service.clearFaults()
      await expect
        .poll(
          async () => {
            // Looks for the goal first, so that nothing more is tapped once the step is through.
            if (await end().isVisible()) return true
            // Takes the last match, because a sheet or a later part of the page may offer a button
            // with such a name as well.
            const again = named(/^(生成.+资产|重试.*|继续生成|确认全部资产|生成宣发视频)$/).last()
            // A button that does not exist within half a second counts as not offered, and the
            // poll looks again later.
            const isOffered = await again.isEnabled({ timeout: 500 }).catch(() => false)
            // The first button of the next step has such a name, too.
            if (await end().isVisible()) return true
            // The app may go on by itself and take the button away during the tap. That is no
            // failure here: the next round sees where the screen stands.
            if (isOffered) await again.tap({ timeout: 1000 }).catch(() => {})
            return false
          },
          { timeout: 30_000, interval: 1500 },
        )
        .toBe(true)
    }

    const stage = () => page.locator('.asset-stage')
    await lose('/photos', () => app.createFromPhoto(PHOTO), stage)
    await lose('/person-generations', () => app.createByWords(), stage)
    await app.chooseAll()
    await lose('/asset-confirmation-snapshots', app.confirmAll, () => named('生成宣发视频'))
    // The longest name on offer is also the goal's forerunner, so this step begins and is tried
    // again with the same button.
    await lose(
      '/video-start',
      () => named('生成宣发视频').tap(),
      // Where the loss took its time, the film may be there already.
      () => page.getByText(/宣发视频制作任务|成片可以播放/).first(),
    )
    await page.getByText('成片可以播放').waitFor({ timeout: 60_000 })
    // Four pictures and one film were ordered, and each price may appear once, however many tries
    // the steps above took.
    expect(await readProductions(app)).toMatchObject([{ spentPoints: 4 * PICTURE_POINTS + VIDEO_POINTS }])
  },
)

// The first two entries only fill the test's name. The third is the button to go on with, and the
// fourth leads to the asset.
it.each([
  ['prop', 'its form', '重试', async () => undefined],
  ['scene', 'the asset, where the form was left', '继续生成', (app: OpenedWizard) => app.chooseAll()],
])('draws a %s once, though its order never reached the server: goes on from %s', async (...[, , again, goToAsset]) => {
  const app = await openWizard()
  const { page, service, named } = app
  await service.call('POST', '/dev/promos', { pace: 0.05, hasRoles: false })
  await app.begin()
  await app.stage.waitFor()
  await goToAsset(app)
  const orders: unknown[] = []
  page.on('request', (request) => {
    const isOrder = request.method() === 'POST' && request.url().endsWith('/generations')
    // Kept for each try, also for those that the fault swallows, since the page reports a request
    // before its fate is known.
    if (isOrder) orders.push(request.postDataJSON().operation_key)
  })

  const path = '/api/v2/promo-creations/*/asset-workbench/generations'
  await service.fail({ path, method: 'POST', does: 'drop-request' })
  await app.createByWords()
  await named('重试').waitFor({ timeout: 40_000 })
  // The order never arrived, so nothing may have been charged for it.
  expect(await readProductions(app)).toMatchObject([{ spentPoints: 0 }])
  await service.clearFaults()
  // In the second case the form is left first, and the asset itself has to offer to go on with the
  // order.
  if (again !== '重试') await page.goBack()
  await named(again).tap()
  // The first one was drawn with the story.
  await named(/^预览.+2-1/).waitFor({ timeout: 20_000 })
  // However often the app sent the order, it must carry one key, by which the tries can be
  // recognised as the same.
  expect(new Set(orders).size).toBe(1)
  expect(await readProductions(app)).toMatchObject([{ spentPoints: PICTURE_POINTS }])
})

it('saves the progress with the next tap when the server was away, and leaves', async () => {
  const app = await openWizard()
  const { page, service, named } = app
  await service.call('POST', '/dev/promos', { pace: 0 })
  await app.begin()
  await app.stage.waitFor()
  await named('退出宣发视频创作').tap()
  // The refusal is set only after the dialog for leaving is asked for, and it holds until it is
  // cleared.
  await service.fail({ path: '/api/v1/promo-creations/*/draft', does: 'refuse', status: 503 })
  await named('保存并退出').tap()
  await page.getByText('制作服务暂未就绪，请稍后重试').waitFor()
  await service.clearFaults()
  // The same button has to work again after the failure; the address shows that the wizard was
  // left.
  await named('保存并退出').tap()
  await expect.poll(() => page.url()).toContain('mine-home?tab=promos')
})
