/*
 * Changes name, region and picture on one editing screen, on a posed iOS and a posed Android
 * phone, and saves them after a refusal. Listeners record the scripts that were loaded and the
 * writes that were sent, which shows that the regions come late and that a second save sends only
 * what is missing.
 */
import { expect, it } from 'vitest'
import { tapAfterSheet } from './support/after-sheet'
import { openApp } from './support/app'
import { seeInPassing } from './support/passing-words'

const SIZES = { ios: { width: 390, height: 844 }, android: { width: 360, height: 640 } }
const PICTURE = 'public/static/mine-ui/default-cover.png'
const DISTRICT = '呼伦贝尔市'

it.each(['ios', 'android'] as const)('changes a name and a face above the keyboard (%s)', async (phone) => {
  const size = SIZES[phone]
  const { page, context, service } = await openApp({
    phone,
    size,
    as: 'linwan',
    path: '/pages/me/mine-home',
    pose: { keyboard: 'touch' },
  })
  const scripts: string[] = []
  // A script's text may no longer be readable, for example after a navigation; such a failure is
  // dropped so that it does not end the test as an unhandled rejection.
  page.on('response', (response) => {
    if (response.url().endsWith('.js'))
      void response.text().then(
        (text) => scripts.push(text),
        () => undefined,
      )
  })
  const tap = (name: string | RegExp): Promise<void> =>
    tapAfterSheet(page.getByRole('button', { name, exact: true }).last())
  if (phone === 'ios') await tap('同意并继续')
  await tap(/^编辑主页$/)

  await tap(/^名字/)
  const name = page.getByLabel('名字', { exact: true })
  await tapAfterSheet(name)
  await page.locator('.keyboard.open').waitFor()
  // Longer than a phone waits for its keyboard.
  const typing = await context.newCDPSession(page)
  await name.press('End')
  // Each step replaces the unfinished text of the one before, as when a word is spelled on a
  // Chinese keyboard. A field that rewrites its value meanwhile would break the composition.
  for (const text of ['w', 'wa', 'wan', 'wan s', 'wan shang']) {
    await typing.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length })
    await page.waitForTimeout(100)
  }
  await typing.send('Input.insertText', { text: '晚上' })
  // The finished word takes the place of `wan shang`, so no Latin letters may be left behind.
  expect(await name.inputValue()).toBe('林晚晚上')
  await name.press('Enter')
  await page.locator('.keyboard.open').waitFor({ state: 'hidden' })
  await tap('完成')

  await tap(/^所在地区/)
  const hasRegions = (): boolean => scripts.some((text) => text.includes(DISTRICT))
  // The name of one district stands for the whole list, which must not be loaded before somebody
  // opens the choice.
  expect(hasRegions()).toBe(false)
  await tap(/^选择所在地区/)
  await expect.poll(hasRegions).toBe(true)
  for (const place of ['广东省', '深圳市', '南山区']) await tap(place)
  await tap('完成')

  await tap('更换头像')
  const [album] = await Promise.all([page.waitForEvent('filechooser'), tap('从相册选择')])
  await album.setFiles(PICTURE)
  await tap('使用这张照片')
  await page.getByText('照片待保存').waitFor()

  const saved: string[] = []
  page.on('request', (sent) => {
    if (sent.method() !== 'GET' && sent.url().includes('/profiles/')) saved.push(sent.method())
  })
  // Only the PUT of the profile is refused. The picture goes another way and gets through, which
  // makes the save a partial one.
  await service.fail({ path: '/api/v1/profiles/*', method: 'PUT', does: 'refuse', status: 503 })
  await seeInPassing(page, /部分图片已保存，.*请重试未完成的修改。/, () => tap('保存资料'))
  const face = page.getByRole('button', { name: '更换头像' }).locator('img')
  expect(await face.getAttribute('src')).toContain('/profile-pictures/')
  await service.clearFaults()
  // Empties the array in place, because the listener goes on adding to this same one.
  saved.length = 0
  await tap('保存资料')
  await page.getByRole('heading', { name: '林晚晚上' }).waitFor()
  // The picture is already stored, so trying again must not send it a second time.
  expect(saved).toEqual(['PUT'])
})
