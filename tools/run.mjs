// Runs a TypeScript file of this repository: node tools/run.mjs bench/run.ts
import { runnerImport } from 'vite'

await runnerImport(`./${process.argv[2]}`, { configFile: false })
