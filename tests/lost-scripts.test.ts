/*
 * Checks that the web pages recover when a script or a style sheet fails to load. Routes abort the
 * chosen files, the page is expected to offer a button for loading again, and after the tap the
 * real content must appear. One case differs: a script added by the host may fail without stopping
 * the start.
 */
import { expect, it } from 'vitest'
import { openContext, originOf } from './support/app'

/** A link, a script that gets lost on the way, the button that needs it, and what is to be seen in the end. */
type LostScript = [link: string, script: string, button: string, sight: string]

const ACTOR = 'invitationId=invite-bookshop-new&capability=sample-capability-asset-promo-bookshop-new'
const AUTHOR = 'userId=6f1d2c3e-8a41-4b7c-9d20-5e1f0a7b3c01'

// Until its page is loaded anew, this browser asks for none of them again. Safari doesn't even then, before the page fetches them.
it.each<LostScript>([
  ['h5/share-page?t=drama&id=drama-umbrella', 'DramaDetailScreen', '', '雨停之前别回头'],
  ['h5/share-page?t=novel&id=story-umbrella', 'novel-read-content', '开始阅读', '上一章'],
  ['h5/h5-accept?inviteId=invite-open', 'h5-chat', '接受采访', '提交回答'],
  ['h5/app-download?inv=218604913', 'start', '', '立即下载'],
  ['launch/launch-watch-reserve-h5?premiereId=premiere-1&sig=a', 'common', '', '首映'],
  [`cast/cast-accept?${ACTOR}`, 'all-pages', '', '参演'],
  [`consume/user-profile?${AUTHOR}`, 'user-profile', '', '作品'],
])('can be used, %s, although %s got lost', async (link, script, button, sight) => {
  const page = await (await openContext()).newPage()
  // Built files carry a changing part after their name, so "common" matches "/assets/common-x1.js"
  // but not "/assets/common.js".
  const files = new RegExp(`/assets/${script}-[^/]+[.]js`)
  // isThere says that the file could be had again, isLost that the browser still fails to get it.
  let [isThere, isLost] = [false, true]
  await page.route(files, (route) => {
    // Only a fetch ends the loss. Once isThere is set, a plain script request is still aborted.
    // After the page has fetched the file, script requests get through as well.
    if (isThere && route.request().resourceType() === 'fetch') isLost = false
    return isLost ? route.abort() : route.continue()
  })
  await page.goto(`${originOf('web')}/pages/${link}`)
  // An empty name means that the script is needed without any tap.
  if (button) await page.getByRole('button', { name: button }).tap()
  const reload = page.getByRole('button', { name: '重新加载' })
  await reload.waitFor()
  // Set before the tap, since the requests that follow it must already find the file.
  isThere = true
  await reload.tap()
  await expect.poll(() => page.locator('.page:not([inert])').last().innerText()).toContain(sight)
})

it('asks for the page again where an older browser has lost the functions that it lacks', async () => {
  const page = await (await openContext()).newPage()
  // Runs before the page's own scripts and again at each load, so the functions are missing after
  // the reload too.
  await page.addInitScript(() => {
    Reflect.deleteProperty(window, 'structuredClone')
    Reflect.deleteProperty(Path2D.prototype, 'roundRect')
  })
  await page.route(/old-browsers/, (route) => route.abort())
  await page.goto(`${originOf('web')}/pages/h5/app-download?inv=218604913`)
  await page.getByRole('button', { name: '重新加载' }).waitFor()
  await page.waitForTimeout(1000)
  await page.unroute(/old-browsers/)
  await page.getByRole('button', { name: '重新加载' }).tap()
  await expect.poll(() => page.getByText('立即下载').isVisible()).toBe(true)
})

it('begins although a script got lost that its host has put into the page', async () => {
  const page = await (await openContext()).newPage()
  const address = `${originOf('web')}/pages/h5/app-download?inv=218604913`
  await page.route(/watcher[.]js/, (route) => route.abort())
  await page.route(address, async (route) => {
    const response = await route.fetch()
    // The tag goes into the answer itself, so the browser meets the lost script as part of the
    // document.
    const body = (await response.text()).replace('</body>', '<script src="/host/watcher.js"></script></body>')
    await route.fulfill({ response, body })
  })
  await page.goto(address)
  await expect.poll(() => page.getByText('立即下载').isVisible()).toBe(true)
})

it.each(['start', 'home'])(
  'asks for the page again where the styles of %s got lost, also where no attribute may run a script',
  async (name) => {
    const page = await (await openContext()).newPage()
    const address = `${originOf('web')}/pages/h5/app-download?inv=218604913`
    // This policy forbids handlers written as attributes, such as onerror, so the loss must be
    // noticed in another way.
    const headers = { 'content-type': 'text/html', 'content-security-policy': "script-src-attr 'none'" }
    await page.route(address, async (route) => route.fulfill({ response: await route.fetch(), headers }))
    const files = new RegExp(`/assets/${name}-[^/]+[.]css`)
    const reload = page.getByRole('button', { name: '重新加载' })
    await page.route(files, (route) => route.abort())
    await page.goto(address)
    await reload.waitFor()
    await page.unroute(files)
    // A careless host gives its page for every file that it lacks.
    await page.route(files, (route) => route.fulfill({ headers, body: '<!doctype html>' }))
    // The wait for the load is set up together with the tap. Without it, the button of the old
    // page could pass for that of the new one.
    await Promise.all([page.waitForEvent('load'), reload.tap()])
    await reload.waitFor()
    await page.unroute(files)
    await reload.tap()
    await expect.poll(() => page.getByText('立即下载').isVisible()).toBe(true)
    expect(await page.locator('#start').count()).toBe(0)
  },
)
