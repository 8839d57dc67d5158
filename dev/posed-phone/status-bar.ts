import type { StatusBarModule } from '@/platform/shell'
import type { Stage } from './stage'

/** Pages reach under the status bar, so of its colours only that of its signs is seen. */
export function poseStatusBar(stage: Stage): StatusBarModule {
  let look = { style: 'light', background: '#560006' }
  stage.setInk('#ffffff')
  return {
    setColors({ foreground, background }) {
      look = { style: foreground === '#ffffff' ? 'light' : 'dark', background }
      stage.setInk(foreground)
    },
    read: () => look,
  }
}
