import type { PermissionModule } from '@/platform/shell'
import type { Pose } from './pose'

/** The system remembers what it was told, until the page is loaded again. */
export function posePermissions(pose: Pose): PermissionModule {
  return {
    status: (name) => pose.permissions[name] ?? 'undecided',
    async request(name) {
      const answer = pose.permissionAnswer
      if (answer === 'granted') pose.permissions[name] = 'authorized'
      else if (answer.startsWith('denied') && answer !== 'denied-present') pose.permissions[name] = 'denied'
      return answer
    },
    openSettings: async () => undefined,
  }
}
