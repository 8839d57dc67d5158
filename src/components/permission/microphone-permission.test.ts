/*
 * Poses as an iOS or Android shell with a given permission status and checks what
 * `ensureMicrophonePermission` answers and which notices it shows on the way. The presenter set
 * before each test records a notice's title and confirms it at once, so a settings notice leads
 * straight to `openSettings`.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { setFallbackPresenter } from '@/platform/permission-notice'
import { setPermissionForeground, type IosPermissionStatus, type PermissionAnswer } from '@/platform/permissions'
import { ensureMicrophonePermission } from './microphone-permission'

let shown: string[]
const openSettings = vi.fn(async () => undefined)

beforeEach(() => {
  shown = []
  openSettings.mockClear()
  setPermissionForeground(true)
  setFallbackPresenter(({ title, success }) => {
    shown.push(title)
    success(true)
  })
})
afterEach(() => void delete window.tavloShell)

/**
 * Without `answer` the shell has no `request` function, which poses a system that can't be asked.
 */
function pose(osName: string, status: IosPermissionStatus | 'undecided', answer?: PermissionAnswer): void {
  window.tavloShell = {
    ready: Promise.resolve(),
    modules: {
      system: { read: () => ({ family: 'app', osName }) },
      permissions: { status: () => status, openSettings, request: answer && (async () => answer) },
    },
  }
}

const USE = '麦克风权限使用说明'
const SETTINGS = '需要麦克风权限'

// A plain `denied` depends on the system: on iOS it counts as a refusal just given and ends
// quietly, on Android it leads to the settings, as `denied-always` does.
it.each<[string, IosPermissionStatus | 'undecided', PermissionAnswer | undefined, boolean | string, string[]]>([
  ['iOS', 'authorized', undefined, true, []],
  ['iOS', 'undecided', 'granted', true, [USE]],
  ['iOS', 'undecided', 'denied', false, [USE]],
  ['Android', 'authorized', undefined, true, []],
  ['Android', 'denied', 'granted', true, [USE]],
  ['Android', 'undecided', 'denied-present', false, [USE]],
  ['Android', 'undecided', 'denied-always', false, [USE, SETTINGS]],
  ['Android', 'undecided', 'denied', false, [USE, SETTINGS]],
  ['Android', 'undecided', undefined, '暂时无法请求麦克风权限，请稍后重试', [USE]],
])('on %s, %s before and %s now, answers %s', async (osName, status, answer, expected, notices) => {
  pose(osName, status, answer)
  const result = await ensureMicrophonePermission().catch((error: Error) => error.message)
  expect([result, shown]).toEqual([expected, notices])
  expect(openSettings).toHaveBeenCalledTimes(notices.includes(SETTINGS) ? 1 : 0)
})

it('says nothing to somebody who has gone on', async () => {
  pose('Android', 'undecided', 'denied-always')
  let isCurrent = true
  const request = async (): Promise<PermissionAnswer> => {
    // Leaving happens while the system is being asked. `unknown` would otherwise throw, so false
    // shows that `isCurrent` is checked before the answer.
    isCurrent = false
    return 'unknown'
  }
  expect(await ensureMicrophonePermission({ isCurrent: () => isCurrent, request })).toBe(false)
  expect(shown).toEqual([USE])
})
