import '../common/fetch-memory'
import './dom-matrix'
import { main } from './main'
import { createRuntimeService } from './runtime-service'

await main(createRuntimeService)
