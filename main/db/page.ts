/** Pages count from 1; the total counts every match. */
export interface Page<Item> {
  items: Item[]
  total: number
}
