/*
 * Answers two voice requests of signed-in users: a fixed quote, and the text and length in seconds
 * of a recording sent as form data.
 */
import { Refusal, success } from '../../replies'
import { signedIn, type Routes } from '../../router'
import { hearFile } from './hearing'
import { voicesOf } from './voice-world'

/** Speech to text, for the draft of a message. */
export const voiceRecognitionRoutes: Routes = {
  'POST /api/v1/voice/quote': signedIn(() => success({ executable: true, reservedPoints: null, policyVersion: 1 })),
  'POST /api/v1/voice/recognize': signedIn(async ({ request, world }) => {
    const audio = (await request.formData()).get('audio')
    if (!(audio instanceof Blob)) throw new Refusal(400, 'voice_recognize_invalid')
    const voices = voicesOf(world)
    const sound = hearFile(new Uint8Array(await audio.arrayBuffer()))
    // Takes from the same queue as voice messages do. Silence gives an empty text here, not a
    // refusal.
    return success({ text: voices.nextTexts.shift() ?? voices.listen(sound), duration: sound.seconds })
  }),
}
