/*
 * Drives the scan flow on a fake phone with a faked profile route, then checks what the user was
 * told and whether a person was left for the next page. `open` sets up the account and the phone,
 * and must run before `scan`, which presses the entry once and answers the modals until the
 * entry's promise settles. The last test goes through `useScanPage` instead. The scanned person
 * lives in module state that outlasts a test, so `takeScannedUser` both checks and empties it.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getAccountState } from '@/features/account/account-state'
import { messages } from '@/platform/messages/message-state'
import { pageNavigator } from '@/platform/page-host/host'
import { presentAsModal, setFallbackPresenter } from '@/platform/permission-notice'
import type { PermissionAnswer, ShellModules } from '@/platform/shell'
import { openAccountApp, signInAs, type AccountApp } from '../../../../tests/support/account-app'
import { closePageSetups, openPageSetup } from '../../../../tests/support/page-setup'
import { buildProfileQrPayload } from './qr-payload'
import { createQrScanEntry } from './scan-entry'
import { takeScannedUser } from './scanned-user'
import { useScanPage } from './use-scan-page'

const CODE = 'k'.repeat(43)
/**
 * Built from the same CODE as the route in `open`, so a scan of the default card reaches that
 * test's `answer`.
 */
const card = buildProfileQrPayload({ code: CODE }).value
/**
 * Carries JSON in base64url behind a v1 prefix instead of a code. The table below expects it to be
 * told apart from plain rubbish such as 'x', which gets the message about a wrong format.
 */
const olderCard = `lumo:friend-qr:v1:${Buffer.from(
  JSON.stringify({ i: 'friend_qr_scan', r: 'r', t: 't', e: '2100-01-01T00:00:00Z' }),
).toString('base64url')}`

interface Phone {
  system: 'iOS' | 'Android' | 'HarmonyOS'
  camera: 'authorized' | 'denied' | 'restricted' | 'undecided'
  answer: PermissionAnswer
  /** What the scanner reads, or fails with. */
  sight: string | Error
  /** What the user answers to each question. */
  says: boolean
}

let app: AccountApp

const person = { data: { profile: { userId: 'u', displayName: '林晚' } } }
/**
 * `answer` is a function so that a test can act while the request is under way, as the one that
 * signs in linwan does.
 */
function open(given: Partial<Phone> = {}, answer: () => object = () => person) {
  const phone: Phone = { system: 'Android', camera: 'authorized', answer: 'granted', sight: card, says: true, ...given }
  app = openAccountApp({ [`/api/v1/profile-qr/${CODE}`]: answer })
  signInAs('chenmo')
  getAccountState().login('chenmo')
  const modules: Partial<ShellModules> = {
    system: { read: () => ({ family: phone.system === 'HarmonyOS' ? 'app-harmony' : 'app', osName: phone.system }) },
    permissions: {
      status: () => phone.camera,
      request: async () => phone.answer,
      // Changes the phone that `status` reads, so a check after the visit to the settings finds
      // the camera authorized.
      openSettings: async () => void (phone.camera = 'authorized'),
    },
    codeScanner: {
      async scan() {
        if (phone.sight instanceof Error) throw phone.sight
        return phone.sight
      },
    },
  }
  // Replaces just these three modules and leaves the rest of the shell as it was.
  Object.assign(window.tavloShell?.modules ?? {}, modules)
  return phone
}

/** One press of the button by somebody who answers every question. Gives what was asked and said. */
async function scan({ says }: Phone): Promise<string[]> {
  const told: string[] = []
  const press = { isOver: false }
  const entry = createQrScanEntry()
  // Not awaited: the entry waits for answers to its modals, and the loop below is what gives them.
  void entry.open().then(() => (press.isOver = true))
  while (!press.isOver) {
    // A timer turn lets waiting promises run between looks at the modals. The loop has no limit of
    // its own; an entry that never settles ends in the test's timeout.
    await new Promise((resolve) => setTimeout(resolve))
    const [question] = messages.state.modals
    if (!question) continue
    told.push(question.title)
    question.answer(says ? 'confirmed' : 'cancelled')
  }
  // Read before hideToast clears it. The toast comes last in the list, after the modal titles in
  // the order they were asked.
  const { toast } = messages.state
  messages.hideToast()
  return toast ? [...told, toast.text] : told
}

beforeEach(() => {
  // Sends permission notices to the modals, which is where `scan` looks for questions.
  setFallbackPresenter((notice) => void presentAsModal(notice))
  messages.setDrawn(true)
})
afterEach(() => {
  closePageSetups()
  messages.setDrawn(false)
  app.close()
})

// A row gives the phone, then the modal titles and the toast in order. In the third, the camera is
// denied: the explanation is confirmed, the request is refused for good, the settings are
// confirmed and authorize the camera, and a toast asks for another press. No scan follows by
// itself.
it.each<[string, Partial<Phone>, string[]]>([
  ['explains the camera first', { camera: 'undecided', answer: 'denied-present' }, ['相机权限使用说明']],
  ['is over when the notice is declined', { camera: 'undecided', says: false }, ['相机权限使用说明']],
  [
    'leads to the settings after a refusal for good',
    { camera: 'denied', answer: 'denied-always' },
    ['相机权限使用说明', '相机权限未开启', '权限已开启，请再次点击扫一扫'],
  ],
  ['only leads iPhones to the settings', { system: 'iOS', camera: 'denied' }, ['相机权限未开启']],
  ['lets HarmonyOS ask for itself', { system: 'HarmonyOS', camera: 'denied', sight: 'x' }, ['二维码格式无效']],
  ['says nothing when the scanner is closed', { sight: new Error('scanCode:fail cancel') }, []],
  ['says that the camera failed', { sight: new Error('scanCode:fail') }, ['相机调用中断，请重试']],
  ['asks for the newer card', { sight: olderCard }, ['请对方重新打开“我的二维码”，展示新版个人名片码']],
])('%s', async (_name, phone, told) => {
  expect(await scan(open(phone))).toEqual(told)
  // Holds for all rows: an ending without a confirmed person leaves nothing behind for the next
  // page.
  expect(takeScannedUser()).toBeNull()
})

// The last reply is a success whose name has 41 characters. It is told as an unusable profile, not
// as a failed read.
it.each([
  [{ status: 404, error: 'profile_not_found' }, '二维码已失效或对方资料不可访问，请对方重新展示二维码'],
  [{ status: 500, error: 'boom' }, '读取扫码资料失败，请重试'],
  [{ data: { profile: { userId: 'u', displayName: '名'.repeat(41) } } }, '二维码对应的资料暂不可用'],
])('tells why there is nobody: %j', async (reply, message) => {
  expect(await scan(open({}, () => reply))).toEqual([message])
})

it('hands the person on to the next page, once', async () => {
  const phone = open()
  // With navigation stubbed, no result page opens to take the person first, so the call below
  // still finds them.
  const opening = vi.spyOn(pageNavigator, 'run').mockResolvedValue({ ok: true })
  expect(await scan(phone)).toEqual([])
  expect(opening).toHaveBeenCalledWith(expect.objectContaining({ url: '/pages/social/scan-user-result' }))
  opening.mockRestore()
  // toMatchObject passes over further fields, such as the `serverConfirmed` without which nothing
  // would have been stashed.
  expect(takeScannedUser()).toMatchObject({
    actorId: 'chenmo',
    scannedUser: { userId: 'u', name: '林晚', avatarInitial: '林', gender: 'unspecified', region: '' },
  })
  expect(takeScannedUser()).toBeNull()
})

it('hands nobody on when another person signs in meanwhile', async () => {
  // The switch happens after the card was read and before the profile arrives, so the actor at the
  // end differs from the one at the start. The person is dropped without a word.
  const phone = open({}, () => {
    signInAs('linwan')
    return person
  })
  expect(await scan(phone)).toEqual([])
  expect(takeScannedUser()).toBeNull()
})

it('still leads to the settings when somebody comes back without having allowed the camera', async () => {
  open({ camera: 'denied' })
  const permissions = window.tavloShell?.modules.permissions
  // Unlike the default phone, this visit to the settings leaves the camera denied. It has to be
  // replaced before the page is used.
  if (permissions) permissions.openSettings = async () => undefined
  const { message, needsSettings, openSettings } = openPageSetup(useScanPage).result
  await openSettings()
  expect([message.value, needsSettings.value]).toEqual(['相机权限仍未开启', true])
})
