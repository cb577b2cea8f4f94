/**
 * Holds the crewlets with their labels and members, and picks one member to stand for each
 * crewlet. The types of kinds are derived from this table, so an edit here reaches every place
 * that names them. A stored or received selection goes through the parser first, and the crewlet
 * that comes out leads to its character.
 */
export const CREWLETS = {
  kitchen: {
    label: "Kitchen",
    members: ["sous-chef", "pastry-chef", "sushi-chef", "butcher", "dishwasher"],
  },
  office: {
    label: "Office",
    members: ["boss", "accountant", "intern", "it-support", "receptionist"],
  },
  wait: {
    label: "Wait Staff",
    members: ["waiter", "barista", "sommelier", "bartender", "bubble-tea-maker"],
  },
  soldier: {
    label: "Soldiers",
    members: ["sergeant", "scout", "combat-medic", "rifleman", "rocket-soldier"],
  },
  police: {
    label: "Police",
    members: ["police-officer", "detective", "k9-handler", "swat", "motorcycle-cop"],
  },
  fire: {
    label: "Fire Crewlet",
    members: [
      "firefighter",
      "fire-chief",
      "ladder-firefighter",
      "rookie-firefighter",
      "fire-dalmatian",
    ],
  },
  villager: {
    label: "Villagers",
    members: ["baker", "blacksmith", "fisherman", "shepherd", "delivery-courier"],
  },
  farmer: {
    label: "Farmers",
    members: ["farmer", "dairy-farmer", "fruit-picker", "beekeeper", "scarecrow"],
  },
  gym: {
    label: "Gym",
    members: ["sled-pusher", "wall-baller", "rower", "kettlebell-athlete", "weightlifter"],
  },
} as const;

export type CrewletKind = keyof typeof CREWLETS;
/**
 * The union of all members' names, which `as const` keeps as literals. A new member therefore also
 * becomes a required key wherever a record is typed by this.
 */
export type PetKind = (typeof CREWLETS)[CrewletKind]["members"][number];

/**
 * `Object.keys` is typed as plain strings, hence the cast. The order is that of the table, from
 * "kitchen" to "gym".
 */
export const CREWLET_KINDS = Object.keys(CREWLETS) as readonly CrewletKind[];
export const DEFAULT_CREWLET: CrewletKind = "office";

/** The member that is told from all the others at the size of a thumbnail. */
const CHARACTERS: { [Kind in CrewletKind]: (typeof CREWLETS)[Kind]["members"][number] } = {
  kitchen: "sous-chef",
  office: "it-support",
  wait: "waiter",
  soldier: "scout",
  police: "police-officer",
  fire: "fire-dalmatian",
  villager: "fisherman",
  farmer: "farmer",
  gym: "weightlifter",
};

export function companionCharacter(crewlet: CrewletKind): PetKind {
  return CHARACTERS[crewlet];
}

/**
 * Compares with the listed kinds rather than looking the value up in the table, where
 * "constructor" would find an inherited property and ["gym"] would be turned into the key "gym".
 * Anything but an exact match, null and undefined included, gives "office".
 */
export function parseCompanionSelection(value: unknown): CrewletKind {
  return CREWLET_KINDS.find((kind) => kind === value) ?? DEFAULT_CREWLET;
}
