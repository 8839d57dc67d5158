import { settleWithin } from '@/lib/settle-within'
import { NATIVE_ANSWER_MS, nativeErrorText } from '../native-answers'
import type { PosterDownload } from './poster-download'
import type { PosterPort } from './poster-port'

export type PosterAction = 'share' | 'save'

const FAILED: Record<PosterAction, string> = {
  share: '当前无法分享图片，可选择保存海报后分享',
  save: '海报未能保存，请重试',
}
const UNKNOWN: Record<PosterAction, string> = {
  share: '分享结果未确认，请在目标应用中查看，勿重复发送',
  save: '当前保存结果未确认，请查看相册',
}

/** Passes the poster on, or keeps it. Gives what there is to say, which may be nothing. */
export async function runPosterAction(action: PosterAction, poster: PosterDownload, port: PosterPort): Promise<string> {
  if (!poster.current()) return '海报图片尚未就绪，请重新读取'
  try {
    if (action === 'save') {
      // The phone has said itself why nothing is saved.
      if ((await port.save(poster.file, poster.current)) === 'permission-handled') return ''
    } else {
      await settleWithin(port.share(poster.file), NATIVE_ANSWER_MS, () => new Error('share_outcome_unknown'))
    }
    if (!poster.current()) return '海报图片已失效，请重新读取'
    if (action === 'share') return '已打开分享，请在目标应用中确认发送'
    return port.platform === 'app' ? '海报已保存到相册' : '已发起海报下载，请查看浏览器下载记录'
  } catch (error) {
    const text = nativeErrorText(error)
    if (/cancel|abort/i.test(text)) return '已取消操作'
    return text.endsWith('outcome_unknown') ? UNKNOWN[action] : FAILED[action]
  }
}
