export interface Wire {
  encode(value: unknown): string;
  decode(text: string): unknown;
}

/**
 * Carries what a structured clone carries as text: plain data stays plain JSON, and only a value
 * that JSON would lose (undefined, dates, maps, binary data, errors) is written as a marked pair.
 *
 * The function is also sent into pages as source text, so it refers to nothing outside itself.
 */
export function createWire(): Wire {
  const MARK = "$clone";
  const binaryTypes = [
    Int8Array,
    Uint8Array,
    Uint8ClampedArray,
    Int16Array,
    Uint16Array,
    Int32Array,
    Uint32Array,
    Float32Array,
    Float64Array,
    BigInt64Array,
    BigUint64Array,
    DataView,
  ];
  const errorTypes = [EvalError, RangeError, ReferenceError, SyntaxError, TypeError, URIError];

  const refuse = (): never => {
    throw new Error("An object could not be cloned.");
  };

  const toBase64 = (bytes: Uint8Array) => {
    let text = "";
    for (let at = 0; at < bytes.length; at += 8192) {
      text += String.fromCharCode(...bytes.subarray(at, at + 8192));
    }
    return btoa(text);
  };
  const fromBase64 = (text: string) => Uint8Array.from(atob(text), (char) => char.charCodeAt(0));

  const encode = (value: unknown) => {
    let marked = false;
    const path = new Set<object>();

    const mark = (type: string, content?: unknown) => {
      marked = true;
      return { [MARK]: type, content };
    };

    const packObject = (value: object): unknown => {
      if (Array.isArray(value)) return Array.from(value, pack);
      if (value instanceof Date) return mark("Date", pack(value.getTime()));
      if (value instanceof Map) return mark("Map", Array.from(value, pack));
      if (value instanceof Set) return mark("Set", Array.from(value, pack));
      if (value instanceof RegExp) return mark("RegExp", [value.source, value.flags]);
      if (value instanceof ArrayBuffer) return mark("ArrayBuffer", toBase64(new Uint8Array(value)));
      if (ArrayBuffer.isView(value)) {
        const type = binaryTypes.find((type) => value instanceof type) ?? refuse();
        const bytes = new Uint8Array(value.buffer, value.byteOffset, value.byteLength);
        return mark(type.name, toBase64(bytes));
      }
      if (value instanceof Error) {
        return mark("Error", [value.name, value.message, value.stack]);
      }
      if (value instanceof Promise || value instanceof WeakMap || value instanceof WeakSet)
        refuse();
      const entries = Object.entries(value).map(([key, field]) => [key, pack(field)]);
      const plain = Object.fromEntries(entries);
      return MARK in plain ? mark("Object", entries) : plain;
    };

    const pack = (value: unknown): unknown => {
      switch (typeof value) {
        case "string":
        case "boolean":
          return value;
        case "number":
          return Number.isFinite(value) && !Object.is(value, -0)
            ? value
            : mark("number", `${Object.is(value, -0) ? "-0" : value}`);
        case "undefined":
          return mark("undefined");
        case "bigint":
          return mark("bigint", `${value}`);
        case "object": {
          if (value === null) return null;
          if (path.has(value)) refuse();
          path.add(value);
          const packed = packObject(value);
          path.delete(value);
          return packed;
        }
        default:
          return refuse();
      }
    };

    const text = JSON.stringify(pack(value));
    return (marked ? "!" : "") + text;
  };

  const unpack = (value: unknown): unknown => {
    if (typeof value !== "object" || value === null) return value;
    if (Array.isArray(value)) return value.map(unpack);
    if (!(MARK in value)) {
      return Object.fromEntries(Object.entries(value).map(([key, field]) => [key, unpack(field)]));
    }
    const { [MARK]: type, content } = value as { [MARK]: string; content: never };
    switch (type) {
      case "undefined":
        return undefined;
      case "number":
        return Number(content);
      case "bigint":
        return BigInt(content);
      case "Date":
        return new Date(unpack(content) as number);
      case "Map":
        return new Map(unpack(content) as [unknown, unknown][]);
      case "Set":
        return new Set(unpack(content) as unknown[]);
      case "RegExp":
        return new RegExp(content[0], content[1]);
      case "Object":
        return Object.fromEntries(unpack(content) as [string, unknown][]);
      case "Error": {
        const [name, message, stack] = content as [string, string, string];
        const Type = errorTypes.find((type) => type.name === name) ?? Error;
        return Object.defineProperty(new Type(message), "stack", {
          value: stack,
          writable: true,
          configurable: true,
        });
      }
      case "ArrayBuffer":
        return fromBase64(content).buffer;
      default: {
        const Binary = binaryTypes.find((binary) => binary.name === type) ?? refuse();
        return Reflect.construct(Binary, [fromBase64(content).buffer]);
      }
    }
  };

  const decode = (text: string) =>
    text.startsWith("!") ? unpack(JSON.parse(text.slice(1))) : JSON.parse(text);

  return { encode, decode };
}
