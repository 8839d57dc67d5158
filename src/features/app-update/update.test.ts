/*
 * Runs whole updates against a simulated phone, with a fake update module in place of the shell's
 * own, and presses the buttons of the real message layer. The fake keeps the downloaded package as
 * text, records downloads and installs, and raises its version on restart. Later tests check the
 * choice of a plan and the digest without the phone's help. Stored traces of a pending restart or
 * a silent check are cleared after each test, since they would change the outcome of the next.
 */
import { mount, type VueWrapper } from '@vue/test-utils'
import { createHash } from 'node:crypto'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { pause } from '@/lib/pause'
import { updateModule } from '@/platform/app-updates'
import { cancelOpenModal, MessageLayer, showToast } from '@/platform/messages'
import type { UpdateModule } from '@/platform/shell'
import { storage } from '@/platform/storage'
import { openCreationPhone, type CreationPhone } from '../../../tests/support/creation-phone'
import { chooseUpdatePlan, decodeCheckUpdateReply } from './check-reply'
import { matchesDigest } from './package-digest'
import { isRestartPending } from './pending-restart'
import { runAppUpdate } from './update'

let phone: CreationPhone
let messages: VueWrapper
let version: number
/**
 * The first line of each package that was installed.
 */
let installed: string[]
let downloads: number[]
/** What the shell gets for each download: the text of the package, or nothing. */
let files: (string | undefined)[]

beforeEach(async () => {
  phone = await openCreationPhone()
  messages = mount(MessageLayer)
  ;[version, installed, downloads] = [139, [], []]
  let file = ''
  const updates: UpdateModule = {
    resourceVersionCode: async () => version,
    nativeVersionCode: async () => 100,
    async download(_url, _name, progress) {
      downloads.push(Date.now())
      // Entries are used up one by one until a single one is left, which then serves all further
      // downloads.
      file = files.length > 1 ? (files.shift() ?? '') : (files[0] ?? '')
      // An undefined entry ends up here as an empty text and stands for a lost connection.
      if (!file) throw new Error('no network')
      progress(file.length, file.length)
      return { status: 200, path: 'new.wgt' }
    },
    // The digest is in upper case, so the comparison has to cope with either.
    describe: async () => ({ size: file.length, md5: createHash('md5').update(file).digest('hex').toUpperCase() }),
    size: async () => file.length,
    readSlice: async () => new Uint8Array(),
    remove: async () => void (file = ''),
    install: async () => void installed.push(file.split('\n', 1)[0] ?? ''),
    restart: async () => void (version = 140),
    quit: () => undefined,
  }
  Object.assign(window.tavloShell?.modules ?? {}, { updates })
  files = [await (await fetch('http://localhost/media/app-packages/140.wgt')).text()]
})
afterEach(() => {
  messages.unmount()
  // For another phone nothing waits for a restart: the next file's tests would find it.
  isRestartPending(1, 1)
  // Otherwise the next test's silent run would count as already done today and ask nothing.
  storage.remove('lumo.app-update.last-silent-check')
  phone.close()
})

const press = async (label: string) => {
  // The dialogs appear after several awaited steps, so the button has to be waited for.
  await vi.waitFor(() => expect(messages.text()).toContain(label))
  await messages
    .findAll('button')
    .find((button) => button.text() === label)
    ?.trigger('click')
}

it('installs what was announced, and runs it after the restart', async () => {
  await phone.call('/dev/app-update', { package: 140 })
  // Two downloads fail and the third succeeds, which is just within the three attempts.
  files = [undefined, undefined, ...files]
  const updating = runAppUpdate('manual')
  await press('立即更新')
  await press('立即重启')
  expect(await updating).toMatchObject({ status: 'update_available' })
  expect([installed, downloads.length, version]).toEqual([['tavlo 140'], 3, 140])
  // Version 140 now runs, so the note about the pending restart no longer applies and is cleared
  // before the server is asked.
  expect(await runAppUpdate('manual')).toEqual({ status: 'latest' })
})

it('warns until its end that it installs, whatever else is told', async () => {
  await phone.call('/dev/app-update', { package: 140 })
  let said = ''
  const install = async (): Promise<never> => {
    // A foreign toast arrives in the middle of the install; the status read 20 ms later must still
    // show the warning.
    showToast({ text: '《月光》：保存失败', isFailure: true })
    await pause(20)
    said = messages.get('[role=status]').text()
    throw new Error('refused')
  }
  Object.assign(updateModule() ?? {}, { install })
  const updating = runAppUpdate('manual')
  await press('立即更新')
  // Array elements are evaluated in order, so the update has ended and the text is set by the time
  // it is read.
  expect([await updating, said]).toEqual([
    { status: 'failed', stage: 'install' },
    expect.stringContaining('正在安装更新，请勿关闭应用…'),
  ])
})

it('installs nothing that is not what was announced', async () => {
  await phone.call('/dev/app-update', { package: 140, isBroken: true })
  const updating = runAppUpdate('manual')
  await press('立即更新')
  // The run ends at the digest check, and the install step isn't reached.
  expect(await updating).toEqual({ status: 'failed', stage: 'verify' })
  expect([installed, messages.text()]).toEqual([[], expect.stringContaining('安装包校验失败')])
})

it('offers the restart again until it has happened, and asks by itself once a day', async () => {
  // This run reaches the server and notes the time of the check.
  expect(await runAppUpdate('silent')).toEqual({ status: 'latest' })
  await phone.call('/dev/app-update', { package: 140 })
  // Version 140 is on offer by now, but the noted check is less than a day old, so no request goes
  // out.
  expect(await runAppUpdate('silent')).toEqual({ status: 'latest' })
  const updating = runAppUpdate('manual')
  // The first run is still under way, waiting for its dialog to be answered.
  expect(await runAppUpdate('manual')).toEqual({ status: 'busy' })
  await press('立即更新')
  await vi.waitFor(() => expect(messages.text()).toContain('更新完成'))
  // Closing the dialog declines the restart, so the old version keeps running while the new one
  // stays noted.
  cancelOpenModal()
  await updating
  expect(version).toBe(139)
  // A silent run reports the pending restart without opening the dialog again.
  expect(await runAppUpdate('silent')).toEqual({ status: 'restart_required' })
})

/**
 * Fits the versions used below: 140 is newer than the running 139, and shell 100 lies between 90
 * and 110. Each row changes as little as it takes to tip the judgement.
 */
const update = {
  hasUpdate: true,
  latestVersion: '1.1',
  latestVersionCode: 140,
  forceUpdate: false,
  updateType: 'wgt',
  wgtUrl: 'https://a.b/c.wgt',
  md5: 'A'.repeat(32),
  nativeMinVersionCode: 90,
  nativeMaxVersionCode: 110,
}
it.each<[name: string, changes: object, kind: string]>([
  ['made for this shell', {}, 'wgt'],
  ['made for another shell', { nativeMinVersionCode: 101 }, 'incompatible'],
  ['without a digest', { md5: null }, 'incompatible'],
  ['over a line that anybody can read', { wgtUrl: 'http://a.b/c.wgt' }, 'incompatible'],
  ['without a package', { wgtUrl: null }, 'full_unsupported'],
  ['what runs already', { latestVersionCode: 139 }, 'none'],
  ['a new shell', { updateType: 'full', downloadUrl: 'https://a.b/app' }, 'full'],
  ['for half a range of shells', { nativeMinVersionCode: null }, 'incompatible'],
  ['with half a digest', { md5: 'a'.repeat(31) }, 'incompatible'],
  ['with a size in numbers', { fileSize: 12 }, 'wgt'],
  ['of a new type', { updateType: 'patch', downloadUrl: 'https://a.b/app' }, 'full'],
])('judges an update: %s', (_name, changes, kind) => {
  const reply = decodeCheckUpdateReply({ data: { ...update, ...changes } })
  expect(reply && chooseUpdatePlan(reply, 139, 100).kind).toBe(kind)
})

it('reads large packages in slices where the shell counts no digest', async () => {
  const bytes = new Uint8Array(5 * 1024 ** 2).fill(7)
  const [told, read] = [
    vi.fn(),
    vi.fn((_path: string, start: number, length: number) => bytes.slice(start, start + length)),
  ]
  const digest = createHash('md5').update(bytes).digest('hex')
  // Has no describe, which forces the reading in slices.
  const file = {
    size: async () => bytes.length,
    readSlice: async (...slice: Parameters<typeof read>) => read(...slice),
  }
  expect(await matchesDigest(file, 'p', digest, told)).toBe(true)
  // 5 MiB are read as 2, 2 and 1 MiB, which end at 40, 80 and 100 percent.
  expect([read.mock.calls.length, told.mock.calls.flat()]).toEqual([3, [40, 80, 100]])
})
