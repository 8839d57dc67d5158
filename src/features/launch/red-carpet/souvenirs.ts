/*
 * Saves the three souvenirs to the album or passes one to the system's share sheet, and reports
 * how far it got. A run reads the job afresh, asks for permission when saving, downloads what it
 * needs and then handles the files one after another. Between these steps it checks that it is
 * still the newest run of the same signed-in person. Whatever stops it is thrown and becomes an
 * outcome in a single catch, so run resolves with a status instead of rejecting for these
 * failures.
 */
import { settleWithin } from '@/lib/settle-within'
import { NATIVE_ANSWER_MS, nativeErrorText } from '../native-answers'
import type { RedCarpetClient } from './red-carpet-client'
import { RED_CARPET_ANGLES, type RedCarpetJob } from './red-carpet-records'

/** What the phone does with pictures. */
export interface RedCarpetMediaPort {
  /** Leads to the settings when the phone lets the app save nothing; true when it had to. */
  recoverBlockedSave(isCurrent: () => boolean): Promise<boolean>
  confirm(isCurrent: () => boolean): Promise<boolean | 'permission-handled'>
  /** Gives the local file. */
  download(url: string): Promise<string>
  share(file: string): Promise<void>
  save(file: string): Promise<void>
}

export interface RedCarpetMediaOutcome {
  status: 'saved' | 'handed-off' | 'cancelled' | 'failed' | 'unknown'
  /** Photos that were saved or handed over. */
  completed: number
  /** Empty when there is nothing to add. */
  message: string
}

interface RunnerOptions {
  api: Pick<RedCarpetClient, 'read'>
  port: RedCarpetMediaPort
  /** Empty when nobody is signed in. */
  owner(): string
}

const NOT_READY = '纪念照尚未完整就绪，请重新读取'
const SIGNED_OUT = '登录状态已变化，请重新读取纪念照'
const STOPPED = '登录状态已变化，操作已停止'

/** Ends a run from wherever it has come to. */
class RunEnd extends Error {
  constructor(
    readonly status: RedCarpetMediaOutcome['status'],
    message = '',
  ) {
    super(message)
  }
}

/** Puts the souvenirs into the album, or hands one to another app. The newest run counts. */
export function createRedCarpetMediaRunner({ api, port, owner }: RunnerOptions) {
  let latest = 0
  let isDisposed = false

  async function readPhotos(jobId: string): Promise<string[]> {
    const result = await api.read(jobId)
    if (!result.ok || !isComplete(result.data, jobId)) throw new RunEnd('failed', NOT_READY)
    const { outputs } = result.data
    // Sorted by the fixed list of angles, because the index of a share refers to that order and
    // not to the server's.
    return RED_CARPET_ANGLES.flatMap((side) => outputs.filter(({ angle }) => angle === side).map(({ url }) => url))
  }

  async function mayWrite(isCurrent: () => boolean): Promise<void> {
    const answer = await port.confirm(isCurrent)
    // Has to come before the test below: this answer is a non-empty string and would pass there as
    // a yes. The message stays empty, so nothing is added to what the phone has shown.
    if (answer === 'permission-handled') throw new RunEnd('cancelled')
    if (!answer) throw new RunEnd('cancelled', '已取消保存')
  }

  async function run(jobId: string, action: 'save' | 'share', index = 0): Promise<RedCarpetMediaOutcome> {
    // Taking a number makes every earlier run stale; cancel does the same without starting one.
    const own = (latest += 1)
    const startOwner = owner()
    // The owner is read anew at each call and compared with the one at the start. An empty owner
    // is never current, so a run without a signed-in person ends at the first check.
    const isCurrent = (): boolean => !isDisposed && own === latest && startOwner !== '' && owner() === startOwner
    const requireCurrent = (message: string): void => {
      if (!isCurrent()) throw new RunEnd('cancelled', message)
    }
    let completed = 0
    try {
      requireCurrent(SIGNED_OUT)
      // Comes before the job is read: somebody who was led to the settings has to start the action
      // again.
      if (action === 'save' && (await port.recoverBlockedSave(isCurrent))) throw new RunEnd('cancelled')
      const photos = await readPhotos(jobId)
      requireCurrent(SIGNED_OUT)
      if (action === 'save') await mayWrite(isCurrent)
      requireCurrent(STOPPED)
      const wanted = action === 'save' ? photos : photos.slice(index, index + 1)
      // All downloads finish before the first file is handed over, so a photo that can't be
      // fetched leaves the album untouched.
      const files = await Promise.all(wanted.map(port.download)).catch(() => {
        throw new RunEnd('failed', NOT_READY)
      })
      for (const file of files) {
        requireCurrent(`操作已停止，已处理 ${completed}/${files.length} 张`)
        // The phone may never answer. After the time limit the run ends as unknown rather than
        // failed, since the photo may have been saved or sent all the same.
        await settleWithin(
          port[action](file),
          NATIVE_ANSWER_MS,
          () => new RunEnd('unknown', unanswered(action, completed)),
        )
        requireCurrent(STOPPED)
        // Counted after the phone has answered and the run is still current. If the third save
        // fails, completed is 2 and the message says 2/3.
        completed += 1
      }
      return action === 'save'
        ? { status: 'saved', completed, message: '三张红毯纪念照已保存到相册' }
        : { status: 'handed-off', completed, message: '已打开系统分享，请在目标应用中确认发送' }
    } catch (error) {
      // A RunEnd brings its own status and words; other errors, such as those of the phone, are
      // sorted by their text.
      const { status, message } = error instanceof RunEnd ? error : runEndOf(error, action, completed)
      return { status, completed, message }
    }
  }

  return {
    run,
    /** A run that is under way ends at its next step. */
    cancel: (): void => void (latest += 1),
    dispose: (): void => void (isDisposed = true),
  }
}

const isComplete = ({ jobId, status, outputs }: RedCarpetJob, wantedId: string): boolean =>
  jobId === wantedId && status === 'succeeded' && outputs.length === RED_CARPET_ANGLES.length

const unanswered = (action: 'save' | 'share', completed: number): string =>
  action === 'share'
    ? '分享结果未确认，请在目标应用中查看，勿重复发送'
    : `已确认 ${completed}/3 张，当前保存结果未确认，请查看相册或下载记录`

function runEndOf(error: unknown, action: 'save' | 'share', completed: number): RunEnd {
  const text = nativeErrorText(error)
  // Tested first, so that a share sheet somebody closed counts as cancelled and not as an
  // unsupported device.
  if (/cancel|abort/i.test(text)) return new RunEnd('cancelled', '已取消操作')
  if (action === 'share') return new RunEnd('failed', '当前安装包或设备不支持图片分享，可先保存纪念照')
  // Reached by saves alone, as shares have returned above.
  if (/permission|denied|auth.*deny/i.test(text)) {
    return new RunEnd('failed', '未获得相册写入权限，请在系统设置中允许后重试')
  }
  return new RunEnd('failed', `已保存 ${completed}/3 张，其余图片未能保存，请重试`)
}
