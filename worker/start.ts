import '../common/prepare-fetch'
import './dom-matrix'
import { main } from './main'
import { createRuntimeService } from './runtime-service'

await main(createRuntimeService)
