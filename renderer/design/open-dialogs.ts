// To search the page for a dialog takes a while in a long document, and several listeners ask at every key.
import { onBeforeUnmount, onMounted } from 'vue';

let count = 0;

export const isDialogOpen = () => count > 0;

export function useOpenDialog(): void {
  onMounted(() => {
    count++;
  });
  onBeforeUnmount(() => {
    count--;
  });
}
