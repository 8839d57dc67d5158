/** A recording as the ear takes it: how long it is, and whether there is anything in it. */
export interface Sound {
  seconds: number
  isSilent: boolean
}

const CHARACTERS_PER_SECOND = 4
const WAV_HEADER_BYTES = 44
/** What browsers record isn't plain sound; this is how much of it makes a second. */
const PACKED_BYTES_PER_SECOND = 6000
/** Of a full scale of 32768. Breathing stays below. */
const QUIET_PEAK = 300

/** What the next speaker tells, as long as they speak. */
const TELLING =
  '那年冬天，外婆在灯笼巷口等我放学。雪下得很大，她撑着那把红伞，一动不动地站在路灯底下。我远远地看见她，故意走得很慢。' +
  '她也不催，只是把伞往我这边歪了歪。走到家门口，她的右肩全湿了。我说，外婆，你怎么不给自己撑。她笑着说，伞小，人大。' +
  '后来我去外地读书，每个星期六给她打一个电话。她总说家里什么都好，让我别惦记。有一回我忘了打，第二天才想起来。' +
  '邻居说，她在电话机旁边坐了一下午，天黑了也没有开灯。我到现在都记得那句话。再后来，铺子关了，伞还挂在门后。' +
  '我把它取下来，听见伞柄里有东西在响。拧开一看，是一颗红豆，用我小学的作业纸包着。纸上写着，外婆，今天不下雨，你不用来。'

export const hearPcm = (pcm: Uint8Array, sampleRate = 16_000): Sound => ({
  seconds: pcm.length / 2 / sampleRate,
  isSilent: peakOf(pcm) < QUIET_PEAK,
})

export function hearFile(file: Uint8Array): Sound {
  const isWav = Buffer.from(file.subarray(0, 4)).toString('latin1') === 'RIFF'
  if (!isWav) return { seconds: file.length / PACKED_BYTES_PER_SECOND, isSilent: file.length === 0 }
  const sampleRate = new DataView(file.buffer, file.byteOffset).getUint32(24, true)
  return hearPcm(file.subarray(WAV_HEADER_BYTES), sampleRate)
}

function peakOf(pcm: Uint8Array): number {
  const view = new DataView(pcm.buffer, pcm.byteOffset, pcm.byteLength)
  let peak = 0
  for (let offset = 0; offset + 1 < pcm.length; offset += 2)
    peak = Math.max(peak, Math.abs(view.getInt16(offset, true)))
  return peak
}

/** Writes down as much as fits into the time, in whole sentences. The next one goes on where the last has ended. */
export function createListener(): (sound: Sound) => string {
  let told = 0
  return ({ seconds, isSilent }) => {
    if (isSilent) return ''
    const rest = TELLING.slice(told % TELLING.length)
    const enough = Math.max(1, Math.round(seconds * CHARACTERS_PER_SECOND))
    const text = rest.slice(0, rest.indexOf('。', enough - 1) + 1) || rest
    told += text.length
    return text
  }
}
