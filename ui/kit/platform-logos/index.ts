// Letter tiles, until the platforms' own logos take their places under the same names.
export { default as deepseekIcon } from './deepseek.png'
export { default as doubaoIcon } from './doubao.png'
export { default as kimiIcon } from './kimi.png'
export { default as qwenIcon } from './qwen.png'
export { default as yiyanIcon } from './yiyan.png'
export { default as yuanbaoIcon } from './yuanbao.png'
