/*
 * Follows the choice of a production's characters through the wizard: taking a person from the
 * library, completing one, having one drawn anew, and going on to the props meanwhile. Most tests
 * start from openCharacter, which sets up a production, begins it and waits for the step of the
 * characters; the faults and the pace decide how long work in the background stays unfinished. The
 * last test scrolls a long row of persons and measures the gaps that were filmed on the way.
 */
import { expect, it } from 'vitest'
import { createFinger } from './support/finger'
import { seeInPassing } from './support/passing-words'
import { leaveApp, openWizard, type OpenedWizard } from './support/promo-wizard'
import { filmEmptyStretches } from './support/screen-film'

const WORKBENCH = '/api/v2/promo-creations/*/asset-workbench'

/**
 * The switches count only for a first opening, since an app that is handed over keeps its
 * production. They are spread after the pace and so can replace it: { pace: 1 } wins over 0.2. The
 * call comes before begin, which already needs the production.
 */
async function openCharacter(sameAs?: OpenedWizard, switches: object = {}): Promise<OpenedWizard> {
  const app = await openWizard(sameAs)
  if (!sameAs) await app.service.call('POST', '/dev/promos', { pace: 0.2, ...switches })
  await app.begin()
  await app.page.getByRole('region', { name: '确认角色资产' }).waitFor()
  return app
}

it('gives a character somebody of the library, who is still there when the app was closed', async () => {
  const first = await openCharacter()
  await first.named('预览人物沈舟').tap()
  await first.named('选择该人物').tap()
  await first.page.getByText('已确认', { exact: true }).first().waitFor()

  const { page, named } = await openCharacter(first)
  await page.getByText('已确认', { exact: true }).first().waitFor()
  expect(await named('预览人物沈舟').getAttribute('aria-pressed')).toBe('true')
})

it('completes a person in the ages that a character needs', async () => {
  const { page, named } = await openCharacter()
  await named('预览人物建国').tap()
  await named('补齐本片所需时期').tap()
  // The tap itself waits for the missing ages: Playwright holds it back until the button is there
  // and enabled, here for up to 20 seconds.
  await named('选择该人物').tap({ timeout: 20_000 })
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  // In this story they go by the character's name.
  await expect.poll(() => named('预览人物沈砚').getAttribute('aria-pressed')).toBe('true')
})

it('keeps a half-typed wish while another app is looked at', async () => {
  const app = await openCharacter()
  const { page, named, tapAfterSheet } = app
  await named('预览人物沈舟').tap()
  await named('选择该人物').tap()
  await page.getByText('已确认', { exact: true }).first().waitFor()
  await named('预览人物沈舟').tap()
  await tapAfterSheet('重新生成')
  await page.getByRole('textbox').fill('头发改短，穿')
  // The wait is set up before the app is left, or an early answer would be missed. The text is
  // compared only after this read, because fresh data is what could overwrite a half-typed wish.
  const read = page.waitForResponse((reply) => reply.url().includes('/person-uses'))
  await leaveApp(app)
  await read
  expect(await page.getByRole('textbox').inputValue()).toBe('头发改短，穿')
  await seeInPassing(page, /^生成中$/m, () => named('确认生成').tap())
})

it('leads on while somebody is drawn anew', async () => {
  const { page, named, tapAfterSheet } = await openCharacter(undefined, { pace: 1 })
  await named('预览人物沈舟').tap()
  await named('选择该人物').tap()
  await page.getByText('已确认', { exact: true }).first().waitFor()
  await named('预览人物沈舟').tap()
  await tapAfterSheet('重新生成')
  await page.getByRole('textbox').fill('头发改短')
  // These words may be gone again soon, so the tap is handed over as a function, to be made within
  // the watch for them. The pattern wants a line that holds nothing else.
  await seeInPassing(page, /^生成中$/m, () => named('确认生成').tap())
  await tapAfterSheet('下一步')
  await expect.poll(() => page.locator('.asset-stage__count').textContent()).toBe('人物 2/2')
  await named('预览人物青禾').tap()
  await named('选择该人物').tap()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await tapAfterSheet('下一步')
  await page.locator('.library-tile').nth(1).tap()
  await named('确认使用').tap()
  await expect.poll(() => page.getByText('道具资产1/2 已确认').isVisible()).toBe(true)
})

it('goes on with a prop whose order was lost, and shows it, while somebody is still being drawn', async () => {
  const { page, service, named, tapAfterSheet, createByWords } = await openCharacter()
  await named('预览人物沈舟').tap()
  await named('选择该人物').tap()
  await page.getByText('已确认', { exact: true }).first().waitFor()
  await named('预览人物沈舟').tap()
  // Nobody hears that the drawing has ended.
  const drawing = { path: `${WORKBENCH}/person-uses/*`, does: 'refuse', status: 503 } as const
  await service.fail(drawing)
  await tapAfterSheet('重新生成')
  await page.getByRole('textbox').fill('头发改短')
  await named('确认生成').tap()
  await page.getByText('生成中', { exact: true }).waitFor()
  await tapAfterSheet('下一步')
  await named('预览人物青禾').tap()
  await named('选择该人物').tap()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await tapAfterSheet('下一步')
  await service.fail({ path: `${WORKBENCH}/generations`, method: 'POST', does: 'drop-request' })
  // Waiting starts before the order is made, as the request can fail at once. Only after that
  // failure does the test go back, so that the order is surely lost and not merely on its way.
  const failure = page.waitForEvent('requestfailed', (request) => request.url().endsWith('/generations'))
  await createByWords()
  await failure
  await page.goBack()
  await named('继续生成').waitFor()
  await service.clearFaults()
  // clearFaults has also lifted the refusal of the drawing's state. It is set again before the
  // wizard goes on, so that the person still counts as being drawn while the prop is finished.
  await service.fail(drawing)
  await named('继续生成').tap()
  await expect.poll(() => named(/^预览.+2-1/).isVisible(), { timeout: 30_000 }).toBe(true)
})

const PERSONS = 40
/** Less than a face with the space beside it, more than what is left free around the icon of somebody without a picture. */
const EMPTY_PLACE_PX = 60

it.each(['finger', 'wheel'])('has a face at every place while many persons are scrolled by %s', async (by) => {
  const { page, service } = await openCharacter(undefined, { personCount: PERSONS })
  // Late answers make a gap likelier: whatever asks for persons only when they come into view has
  // to wait 100 ms for them.
  await service.fail({ path: `${WORKBENCH}/persons`, does: 'answer-late', delayMs: 100 })
  // The page has just asked for previews to be made, and reads wait for that where copies lag behind.
  if (process.env.LAGGING) await page.waitForTimeout(1500)
  const faces = await page.locator('.library-tile__frame').nth(1).boundingBox()
  const y = (faces?.y ?? 0) + (faces?.height ?? 0) / 2
  const finger = await createFinger(page)
  // Wheel events go to whatever lies under the mouse, so it has to rest on the row of faces first.
  await page.mouse.move(200, y)
  const endFilm = await filmEmptyStretches(page, y)
  const last = page.getByRole('button', { name: /^预览人物/ }).nth(PERSONS - 1)
  const isAtEnd = () => last.evaluate((one) => one.getBoundingClientRect().right < innerWidth).catch(() => false)
  // The count is asked first, because evaluate would wait for a button that is not in the page
  // yet. The index is zero-based, so nth(39) is the fortieth person, and the end is reached once
  // its right edge is inside the window.
  while ((await last.count()) === 0 || !(await isAtEnd())) {
    if (by === 'wheel') await page.mouse.wheel(40, 0)
    else {
      await finger.put(350, y)
      await finger.slideSideways(y, 350, 100)
      await finger.lift()
    }
    // One frame passes between two steps, so that the page can draw what each of them brought into
    // view.
    await page.evaluate(() => new Promise(requestAnimationFrame))
  }
  const stretches = await endFilm()
  // Without this the test could pass with nothing filmed: Math.max of an empty list is -Infinity,
  // which is less than any limit.
  expect(stretches.length).toBeGreaterThan(20)
  expect(Math.max(...stretches)).toBeLessThan(EMPTY_PLACE_PX)
})
