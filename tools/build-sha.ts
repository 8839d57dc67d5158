import { spawnSync } from 'node:child_process'

/** The commit that is checked out; "" where there is no git. */
export function readBuildSha(): string {
  const { status, stdout } = spawnSync('git', ['rev-parse', '--short=12', 'HEAD'], { encoding: 'utf8' })
  return status === 0 ? stdout.trim() : ''
}
