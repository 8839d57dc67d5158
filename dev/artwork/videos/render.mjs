// Makes the sample films of the local back end. Run by hand; eight processors draw all of them in twenty minutes:
//   node dev/artwork/videos/render.mjs [rain train …]
// What was drawn is kept in .cache/films: with --drawn it is only coded anew, with --coded only the pictures are.
import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import { fileURLToPath } from 'node:url'
import { chromium } from 'playwright-core'
import { draw } from './draw.mjs'
import { films } from './films.mjs'
import { compose } from './sounds.mjs'

const SECONDS = 8
const FRAMES_PER_SECOND = 30
/** By the shorter side of the picture: how coarse it may be. The app never plays the largest. */
const STEPS = { 360: 30, 540: 30, 720: 33 }

const folderAt = (path) => fileURLToPath(new URL(`../../../${path}/`, import.meta.url))
const [drawn, coded, stills] = ['.cache/films', 'service/films/files', 'service/films/stills'].map(folderAt)
const source = (name) => readFile(new URL(name, import.meta.url), 'utf8')
/** Options without blanks can be written in one text. */
const optionsOf = (parts) => ['-y', '-loglevel', 'error', ...parts.flatMap((part) => part.trim().split(/ +/))]
const runCoder = (...parts) => execFileSync('ffmpeg', optionsOf(parts), { stdio: 'inherit' })

/** Draws a scene at some moments and hands the pictures to the coder. `closer` is how far the lens is turned in. */
async function shoot(browser, name, { isWide }, { times, firstMark, closer = 1 }, result) {
  const [width, height] = isWide ? [960, 540] : [540, 960]
  const frames = `-f rawvideo -pix_fmt rgba -s ${width}x${height} -r ${FRAMES_PER_SECOND} -i - -vf vflip`
  const coder = spawn('ffmpeg', optionsOf([frames, result]), { stdio: ['pipe', 'inherit', 'inherit'] })
  const server = createServer(async (request, response) => {
    for await (const piece of request) if (!coder.stdin.write(piece)) await once(coder.stdin, 'drain')
    response.end()
  })
  await once(server.listen(0, 'localhost'), 'listening')
  const address = `http://localhost:${server.address().port}/`
  const page = await browser.newPage()
  await page.goto(address)

  const files = ['shapes.glsl', 'camera.glsl', 'develop.glsl', `scenes/${name}.glsl`]
  const [shapes, camera, develop, drawing] = await Promise.all(files.map(source))
  const scene = drawing.replace(/(?<=ZOOM = )[\d.]+/, (zoom) => (Number(zoom) * closer).toFixed(3))
  await page.evaluate(draw, { shapes, camera, develop, scene, width, height, times, firstMark, address })
  coder.stdin.end()
  await once(coder, 'close')
  await page.close()
  server.close()
}

async function film(browser, name, details) {
  const start = Date.now()
  const times = Array.from({ length: SECONDS * FRAMES_PER_SECOND }, (_, index) => index / FRAMES_PER_SECOND)
  const lossless = `-c:v libx264rgb -qp 0 -preset ultrafast ${drawn}${name}.mkv`
  await shoot(browser, name, details, { times, firstMark: details.number * 256 }, lossless)
  console.log(`${name}: ${Math.round((Date.now() - start) / 1000)} s`)
}

/** One from where the film was taken, one from nearer. */
async function photograph(browser, name, details) {
  for (const [index, [time, closer]] of [
    [2.5, 1.1],
    [6.5, 1.7],
  ].entries()) {
    const picture = `-update 1 -q:v 4 ${stills}${name}-cover-${index + 1}.jpg`
    await shoot(browser, name, details, { times: [time], firstMark: -1, closer }, picture)
  }
}

/** Every film is coded alike, so that its pieces can follow those of any other. */
async function code(name, { sound, isWide }) {
  const [master, raw, track] = ['mkv', 'raw', 'm4a'].map((type) => `${drawn}${name}.${type}`)
  await writeFile(raw, compose(sound, SECONDS))
  // The coder's first packet only fills it up; without it, sound and picture begin together.
  runCoder(`-f s16le -ar 32000 -ac 1 -i ${raw} -c:a aac -b:a 32k -bsf:a noise=drop=eq(n\\,0) ${track}`)

  for (const [step, coarseness] of Object.entries(STEPS)) {
    const size = isWide ? `-2:${step}` : `${step}:-2`
    // The edge mark is so faint that it would be lost if it were coded as coarsely as the picture.
    const finerMark = `addroi=0:0:${step / 30}:${(step / 30) * 14}:${isWide ? -0.35 : -0.2}`
    runCoder(
      `-i ${master} -i ${track} -map 0:v -map 1:a -c:a copy`,
      `-vf scale=${size}:flags=lanczos,format=yuv420p,${finerMark}`,
      `-c:v libx264 -profile:v main -level 3.1 -preset veryslow -refs 3 -bf 0 -crf ${coarseness}`,
      '-x264-params keyint=60:min-keyint=60:scenecut=0:aq-mode=3 -video_track_timescale 90000',
      `-movflags frag_keyframe+empty_moov+default_base_moof ${coded}${name}-${step}p.mp4`,
    )
  }
}

/** How both halves begin. */
function print(name) {
  for (const half of [0, 1]) {
    const time = (half * SECONDS) / 2
    runCoder(`-ss ${time} -i ${drawn}${name}.mkv -frames:v 1 -q:v 5 ${stills}${name}-${half + 1}.jpg`)
  }
}

const has = (option) => process.argv.includes(`--${option}`)
const wanted = process.argv.slice(2).filter((name) => !name.startsWith('--'))
await Promise.all([drawn, coded, stills].map((path) => mkdir(path, { recursive: true })))
const args = ['--use-angle=swiftshader', '--enable-unsafe-swiftshader', '--ignore-gpu-blocklist']
const browser = await chromium.launch({ executablePath: process.env.CHROMIUM ?? '/usr/bin/chromium', args })
for (const name of wanted.length ? wanted : Object.keys(films)) {
  const details = films[name]
  if (!has('drawn') && !has('coded')) await film(browser, name, details)
  if (!has('coded')) await code(name, details)
  print(name)
  await photograph(browser, name, details)
}
await browser.close()
