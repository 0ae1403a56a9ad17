import type { ViewEngine, ViewEngineOptions } from '../view-engine'

export declare function createViewEngine(options: ViewEngineOptions): ViewEngine
