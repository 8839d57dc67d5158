import { presentPermissionNotice } from '@/platform/permission-notice'
import {
  isIosApp,
  isPermissionGranted,
  openPermissionSettings,
  readIosPermissionStatus,
  requestPermission,
  type PermissionAnswer,
} from '@/platform/permissions'
import { confirmPermissionNotice, promptPermissionSettings } from './permission-prompts'

export const MICROPHONE_PERMISSION_REQUIRED_MESSAGE = '需要麦克风权限'
export const MICROPHONE_PERMISSION_UNAVAILABLE_MESSAGE = '暂时无法请求麦克风权限，请稍后重试'

export const MICROPHONE_SETTINGS_CONTENT = {
  'microphone-creation': '语音输入需要使用麦克风，请在系统设置中允许录音权限后重试',
  'microphone-cast': '录制参演声音需要麦克风权限。您可以在系统设置中开启，也可以返回继续其他操作。',
  'microphone-asset-library': '采集资产库声音需要麦克风权限。您可以在系统设置中开启，也可以返回继续其他操作。',
} as const

/** What the microphone is wanted for. */
export type MicrophoneScope = keyof typeof MICROPHONE_SETTINGS_CONTENT

interface MicrophoneQuestion {
  scope?: MicrophoneScope
  request?(): Promise<PermissionAnswer | undefined>
  /** Whether somebody still waits for the answer. */
  isCurrent?(): boolean
}

/**
 * Whether the app may record now. Explains itself, asks the system, and after a lasting refusal leads to its settings.
 * Fails with a text for the user when the answer can't be known.
 */
export async function ensureMicrophonePermission(question: MicrophoneQuestion = {}): Promise<boolean> {
  const { scope = 'microphone-creation', request = requestMicrophone, isCurrent = () => true } = question
  if (!isCurrent()) return false
  const iosStatus = readIosPermissionStatus('microphone')
  if (iosStatus === 'authorized' || (!isIosApp() && isPermissionGranted('microphone'))) return true
  if (iosStatus) {
    await promptPermissionSettings(iosStatus, scope, isCurrent)
    return false
  }
  if (!(await confirmPermissionNotice(scope)) || !isCurrent()) return false

  const answer = await request().catch(() => 'unknown')
  if (!isCurrent()) return false
  if (answer === 'granted') return true
  if (!answer || answer === 'unknown') throw new Error(MICROPHONE_PERMISSION_UNAVAILABLE_MESSAGE)
  // After a refusal just now there is no second question.
  const hasJustAsked = answer === 'denied-present' || (answer === 'denied' && isIosApp())
  if (!hasJustAsked) promptMicrophoneSettings(scope, isCurrent)
  return false
}

const requestMicrophone = (): Promise<PermissionAnswer> => requestPermission('microphone')

export function promptMicrophoneSettings(scope: MicrophoneScope, isCurrent: () => boolean): void {
  if (!isCurrent()) return
  presentPermissionNotice({
    title: MICROPHONE_PERMISSION_REQUIRED_MESSAGE,
    content: MICROPHONE_SETTINGS_CONTENT[scope],
    confirmText: '去设置',
    cancelText: '返回',
    success(isConfirmed) {
      if (isConfirmed && isCurrent()) void openPermissionSettings()
    },
    fail: () => undefined,
  })
}
