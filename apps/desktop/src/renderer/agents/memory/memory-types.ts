export const TYPE_ORDER = ["user", "feedback", "project", "reference"] as const;

export const TYPE_LABEL: Readonly<Record<(typeof TYPE_ORDER)[number], string>> = {
  user: "User",
  feedback: "Feedback",
  project: "Project",
  reference: "Reference",
};
