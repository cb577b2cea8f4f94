let text = "";
export const clipboard = {
  readText: () => text,
  writeText(value: string) {
    text = value;
  },
};
