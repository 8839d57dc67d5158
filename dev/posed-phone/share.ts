import type { ShareModule } from '@/platform/shell'
import type { Pose } from './pose'

/** Takes links like the phone does. What was shared can be read from `window.posedPhone.shared`. */
export function poseShare(pose: Pose): ShareModule {
  const take = async (card: object): Promise<void> => {
    pose.shared.push(card)
    if (pose.share === 'hangs') await new Promise(() => undefined)
    if (pose.share === 'cancelled') throw new Error('share:fail cancel')
    if (pose.share === 'fails') throw new Error('share:fail')
  }
  return { providers: async () => (pose.share === 'no-wechat' ? [] : ['weixin']), share: take, shareWithSystem: take }
}
