/*
 * Ties the brightness control to the page's life: showing the page enters it, hiding or unloading
 * leaves it. The control reports its state into `state`, which starts as unsupported where there
 * is no adapter.
 */
import { shallowRef } from 'vue'
import { showToast } from '@/platform/messages'
import { onHide, onShow, onUnload } from '@/platform/page-host'
import { createScreenBrightnessAdapter } from '@/platform/screen-brightness'
import {
  createReaderBrightnessControl,
  type BrightnessLeave,
  type ReaderBrightnessState,
} from '../../reader-brightness'

/** The phone's brightness is the reader's while the page is shown. */
export function useReaderBrightness() {
  const adapter = createScreenBrightnessAdapter()
  const state = shallowRef<ReaderBrightnessState>({ status: adapter ? 'loading' : 'unsupported' })
  const control = createReaderBrightnessControl(adapter, (next) => void (state.value = next))
  let lastLeave: Promise<BrightnessLeave> | undefined

  async function leave(): Promise<void> {
    const leaving = control.leave()
    // A page that is hidden and then closed has left once.
    if (leaving === lastLeave) return
    // Remembered before the wait, so that an unload right after a hide, given the same promise,
    // returns early and the message about retrying appears once.
    lastLeave = leaving
    if ((await leaving) === 'retrying') showToast({ text: '亮度暂未恢复，正在重试' })
  }

  onShow(() => void control.enter())
  onHide(() => void leave())
  onUnload(() => void leave())

  return {
    state,
    async set(level: number): Promise<void> {
      if (!(await control.set(level))) showToast({ text: '亮度调整失败，请重试' })
    },
  }
}
