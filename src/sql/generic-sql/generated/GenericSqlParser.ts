// Generated from GenericSql.g4 by ANTLR 4.13.1

import * as antlr from "antlr4ng";
import { Token } from "antlr4ng";

import { GenericSqlListener } from "./GenericSqlListener.js";
// for running tests with parameters, TODO: discuss strategy for typed parameters in CI
// eslint-disable-next-line no-unused-vars
type int = number;


import { SQLParserBase } from "dt-sql-parser/dist/lib/SQLParserBase.js";


/**
 * Recursive-descent parser in which each grammar rule has one method that consumes tokens and
 * returns a context node. Methods pick alternatives by peeking at one token or by asking the
 * shared prediction automaton, and they call each other along the nesting of the SQL: statements,
 * queries, relations, then expressions. The current context, the state number and the token stream
 * position are shared by the methods, so a rule method only works when its caller has left those
 * three consistent. Syntax errors are recorded on the node and parsing continues.
 */
export class GenericSqlParser extends SQLParserBase {
    /**
     * The four T__ constants are the punctuation tokens that have no symbolic name: 1 is ',', 2 is
     * '(', 3 is ')' and 4 is '.', as literalNames shows at the same indexes. The rule methods use
     * both these constants and the bare numbers, for example _la === 1 in the comma loops, so
     * changing a value here alone would make the two disagree.
     */
    public static readonly T__0 = 1;
    public static readonly T__1 = 2;
    public static readonly T__2 = 3;
    public static readonly T__3 = 4;
    /**
     * Keyword types fill 5 to 94 without gaps. The bit-set tests in program, primaryExpression and
     * nonReserved shift by these exact values, so renumbering a keyword would silently change
     * which words those tests accept. The token source feeding this parser has to use the same
     * numbering.
     */
    public static readonly KW_ADD = 5;
    public static readonly KW_ALL = 6;
    public static readonly KW_ALTER = 7;
    public static readonly KW_AND = 8;
    public static readonly KW_AS = 9;
    public static readonly KW_ASC = 10;
    public static readonly KW_BETWEEN = 11;
    public static readonly KW_BIGINT = 12;
    public static readonly KW_BINARY = 13;
    public static readonly KW_BOOLEAN = 14;
    public static readonly KW_BY = 15;
    public static readonly KW_CASE = 16;
    public static readonly KW_CAST = 17;
    public static readonly KW_CHAR = 18;
    public static readonly KW_CHECK = 19;
    public static readonly KW_COALESCE = 20;
    public static readonly KW_COLUMN = 21;
    public static readonly KW_CONSTRAINT = 22;
    public static readonly KW_CREATE = 23;
    public static readonly KW_CROSS = 24;
    public static readonly KW_DATE = 25;
    public static readonly KW_DECIMAL = 26;
    public static readonly KW_DEFAULT = 27;
    public static readonly KW_DELETE = 28;
    public static readonly KW_DESC = 29;
    public static readonly KW_DISTINCT = 30;
    public static readonly KW_DOUBLE = 31;
    public static readonly KW_DROP = 32;
    public static readonly KW_ELSE = 33;
    public static readonly KW_END = 34;
    public static readonly KW_ESCAPE = 35;
    public static readonly KW_EXCEPT = 36;
    public static readonly KW_EXISTS = 37;
    public static readonly KW_FALSE = 38;
    public static readonly KW_FIRST = 39;
    public static readonly KW_FLOAT = 40;
    public static readonly KW_FOREIGN = 41;
    public static readonly KW_FROM = 42;
    public static readonly KW_FULL = 43;
    public static readonly KW_GROUP = 44;
    public static readonly KW_HAVING = 45;
    public static readonly KW_IF = 46;
    public static readonly KW_IN = 47;
    public static readonly KW_INNER = 48;
    public static readonly KW_INSERT = 49;
    public static readonly KW_INT = 50;
    public static readonly KW_INTEGER = 51;
    public static readonly KW_INTERSECT = 52;
    public static readonly KW_INTO = 53;
    public static readonly KW_IS = 54;
    public static readonly KW_JOIN = 55;
    public static readonly KW_KEY = 56;
    public static readonly KW_LAST = 57;
    public static readonly KW_LEFT = 58;
    public static readonly KW_LIKE = 59;
    public static readonly KW_LIMIT = 60;
    public static readonly KW_NOT = 61;
    public static readonly KW_NULL = 62;
    public static readonly KW_NULLIF = 63;
    public static readonly KW_NULLS = 64;
    public static readonly KW_NUMERIC = 65;
    public static readonly KW_OFFSET = 66;
    public static readonly KW_ON = 67;
    public static readonly KW_OR = 68;
    public static readonly KW_ORDER = 69;
    public static readonly KW_OUTER = 70;
    public static readonly KW_PRIMARY = 71;
    public static readonly KW_RECURSIVE = 72;
    public static readonly KW_REFERENCES = 73;
    public static readonly KW_RENAME = 74;
    public static readonly KW_RIGHT = 75;
    public static readonly KW_SELECT = 76;
    public static readonly KW_SET = 77;
    public static readonly KW_SMALLINT = 78;
    public static readonly KW_TABLE = 79;
    public static readonly KW_TEXT = 80;
    public static readonly KW_THEN = 81;
    public static readonly KW_TIME = 82;
    public static readonly KW_TIMESTAMP = 83;
    public static readonly KW_TINYINT = 84;
    public static readonly KW_TO = 85;
    public static readonly KW_TRUE = 86;
    public static readonly KW_UNION = 87;
    public static readonly KW_UNIQUE = 88;
    public static readonly KW_UPDATE = 89;
    public static readonly KW_VARCHAR = 90;
    public static readonly KW_VARBINARY = 91;
    public static readonly KW_WHEN = 92;
    public static readonly KW_WHERE = 93;
    public static readonly KW_WITH = 94;
    /**
     * The six comparison operators sit side by side from 95 to 100, which lets comparisonOperator
     * test them with one subtraction and a six-bit mask.
     */
    public static readonly EQ = 95;
    public static readonly NEQ = 96;
    public static readonly LT = 97;
    public static readonly LTE = 98;
    public static readonly GT = 99;
    public static readonly GTE = 100;
    /**
     * PLUS and MINUS serve two roles in valueExpression, as a sign before an operand and as a
     * binary operator between operands. The position in the rule decides which, not the token
     * type.
     */
    public static readonly PLUS = 101;
    public static readonly MINUS = 102;
    /**
     * ASTERISK is both the multiplication operator and the select-all marker. 103 to 105 form the
     * multiplicative group that valueExpression tests with the mask 7.
     */
    public static readonly ASTERISK = 103;
    public static readonly SLASH = 104;
    public static readonly PERCENT = 105;
    public static readonly CONCAT = 106;
    public static readonly QUESTION_MARK = 107;
    public static readonly SEMICOLON = 108;
    /**
     * From here on the token types have no fixed spelling, so literalNames stops before them and
     * error messages have to fall back on symbolicNames.
     */
    public static readonly STRING = 109;
    public static readonly BINARY_LITERAL = 110;
    public static readonly INTEGER_VALUE = 111;
    public static readonly DECIMAL_VALUE = 112;
    public static readonly DOUBLE_VALUE = 113;
    /**
     * The four identifier spellings, 114 to 117, are kept as separate types and are merged again
     * by the identifier rule, which also admits the non-reserved keywords.
     */
    public static readonly IDENTIFIER = 114;
    public static readonly DIGIT_IDENTIFIER = 115;
    public static readonly QUOTED_IDENTIFIER = 116;
    public static readonly BACKQUOTED_IDENTIFIER = 117;
    /**
     * No rule method in this class matches the types from 118 to 122, so a token of one of these
     * types that reaches the parser on the stream it reads is a syntax error.
     */
    public static readonly LINE_COMMENT = 118;
    public static readonly BRACKETED_COMMENT = 119;
    public static readonly WHITE_SPACE = 120;
    public static readonly UNRECOGNIZED = 121;
    public static readonly DELIMITER = 122;
    /**
     * Rule numbers run from 0 to 53 and double as indexes into ruleNames. The start state passed
     * to enterRule or enterRecursionRule is twice the rule number: relation is rule 14 and starts
     * at state 28, nonReserved is rule 53 and starts at 106.
     */
    public static readonly RULE_program = 0;
    public static readonly RULE_statements = 1;
    public static readonly RULE_singleStatement = 2;
    public static readonly RULE_statement = 3;
    public static readonly RULE_queryStatement = 4;
    public static readonly RULE_withClause = 5;
    public static readonly RULE_namedQuery = 6;
    public static readonly RULE_queryNoWith = 7;
    public static readonly RULE_queryTerm = 8;
    public static readonly RULE_queryPrimary = 9;
    public static readonly RULE_querySpecification = 10;
    public static readonly RULE_setQuantifier = 11;
    public static readonly RULE_selectItem = 12;
    public static readonly RULE_fromClause = 13;
    public static readonly RULE_relation = 14;
    public static readonly RULE_joinType = 15;
    public static readonly RULE_aliasedRelation = 16;
    public static readonly RULE_relationPrimary = 17;
    public static readonly RULE_whereClause = 18;
    public static readonly RULE_groupByClause = 19;
    public static readonly RULE_havingClause = 20;
    public static readonly RULE_orderByClause = 21;
    public static readonly RULE_sortItem = 22;
    public static readonly RULE_limitClause = 23;
    public static readonly RULE_insertStatement = 24;
    public static readonly RULE_columnList = 25;
    public static readonly RULE_updateStatement = 26;
    public static readonly RULE_updateAssignment = 27;
    public static readonly RULE_deleteStatement = 28;
    public static readonly RULE_createTableStatement = 29;
    public static readonly RULE_tableElement = 30;
    public static readonly RULE_columnDefinition = 31;
    public static readonly RULE_tableConstraint = 32;
    public static readonly RULE_alterTableStatement = 33;
    public static readonly RULE_dropTableStatement = 34;
    public static readonly RULE_expression = 35;
    public static readonly RULE_booleanExpression = 36;
    public static readonly RULE_predicatedExpression = 37;
    public static readonly RULE_predicate = 38;
    public static readonly RULE_comparisonOperator = 39;
    public static readonly RULE_valueExpression = 40;
    public static readonly RULE_primaryExpression = 41;
    public static readonly RULE_whenClause = 42;
    public static readonly RULE_subqueryExpression = 43;
    public static readonly RULE_dataType = 44;
    public static readonly RULE_properties = 45;
    public static readonly RULE_property = 46;
    public static readonly RULE_literal = 47;
    public static readonly RULE_identifier = 48;
    public static readonly RULE_qualifiedName = 49;
    public static readonly RULE_columnRef = 50;
    public static readonly RULE_tableName = 51;
    public static readonly RULE_tableNameCreate = 52;
    public static readonly RULE_nonReserved = 53;

    /**
     * Display text by token type: the array position is the token type, so entry 108 is the
     * semicolon. Index 0 is unused because token types start at 1, and index 96 is null because
     * NEQ has no single spelling recorded. Inserting or removing one entry would shift the names
     * of all later tokens in error messages.
     */
    public static readonly literalNames = [
        null, "','", "'('", "')'", "'.'", "'ADD'", "'ALL'", "'ALTER'", "'AND'", 
        "'AS'", "'ASC'", "'BETWEEN'", "'BIGINT'", "'BINARY'", "'BOOLEAN'", 
        "'BY'", "'CASE'", "'CAST'", "'CHAR'", "'CHECK'", "'COALESCE'", "'COLUMN'", 
        "'CONSTRAINT'", "'CREATE'", "'CROSS'", "'DATE'", "'DECIMAL'", "'DEFAULT'", 
        "'DELETE'", "'DESC'", "'DISTINCT'", "'DOUBLE'", "'DROP'", "'ELSE'", 
        "'END'", "'ESCAPE'", "'EXCEPT'", "'EXISTS'", "'FALSE'", "'FIRST'", 
        "'FLOAT'", "'FOREIGN'", "'FROM'", "'FULL'", "'GROUP'", "'HAVING'", 
        "'IF'", "'IN'", "'INNER'", "'INSERT'", "'INT'", "'INTEGER'", "'INTERSECT'", 
        "'INTO'", "'IS'", "'JOIN'", "'KEY'", "'LAST'", "'LEFT'", "'LIKE'", 
        "'LIMIT'", "'NOT'", "'NULL'", "'NULLIF'", "'NULLS'", "'NUMERIC'", 
        "'OFFSET'", "'ON'", "'OR'", "'ORDER'", "'OUTER'", "'PRIMARY'", "'RECURSIVE'", 
        "'REFERENCES'", "'RENAME'", "'RIGHT'", "'SELECT'", "'SET'", "'SMALLINT'", 
        "'TABLE'", "'TEXT'", "'THEN'", "'TIME'", "'TIMESTAMP'", "'TINYINT'", 
        "'TO'", "'TRUE'", "'UNION'", "'UNIQUE'", "'UPDATE'", "'VARCHAR'", 
        "'VARBINARY'", "'WHEN'", "'WHERE'", "'WITH'", "'='", null, "'<'", 
        "'<='", "'>'", "'>='", "'+'", "'-'", "'*'", "'/'", "'%'", "'||'", 
        "'?'", "';'"
    ];

    /**
     * Symbolic names by token type, with null at 1 to 4 for the punctuation that literalNames
     * covers. Together the two arrays give a readable name for each type from 1 to 122.
     */
    public static readonly symbolicNames = [
        null, null, null, null, null, "KW_ADD", "KW_ALL", "KW_ALTER", "KW_AND", 
        "KW_AS", "KW_ASC", "KW_BETWEEN", "KW_BIGINT", "KW_BINARY", "KW_BOOLEAN", 
        "KW_BY", "KW_CASE", "KW_CAST", "KW_CHAR", "KW_CHECK", "KW_COALESCE", 
        "KW_COLUMN", "KW_CONSTRAINT", "KW_CREATE", "KW_CROSS", "KW_DATE", 
        "KW_DECIMAL", "KW_DEFAULT", "KW_DELETE", "KW_DESC", "KW_DISTINCT", 
        "KW_DOUBLE", "KW_DROP", "KW_ELSE", "KW_END", "KW_ESCAPE", "KW_EXCEPT", 
        "KW_EXISTS", "KW_FALSE", "KW_FIRST", "KW_FLOAT", "KW_FOREIGN", "KW_FROM", 
        "KW_FULL", "KW_GROUP", "KW_HAVING", "KW_IF", "KW_IN", "KW_INNER", 
        "KW_INSERT", "KW_INT", "KW_INTEGER", "KW_INTERSECT", "KW_INTO", 
        "KW_IS", "KW_JOIN", "KW_KEY", "KW_LAST", "KW_LEFT", "KW_LIKE", "KW_LIMIT", 
        "KW_NOT", "KW_NULL", "KW_NULLIF", "KW_NULLS", "KW_NUMERIC", "KW_OFFSET", 
        "KW_ON", "KW_OR", "KW_ORDER", "KW_OUTER", "KW_PRIMARY", "KW_RECURSIVE", 
        "KW_REFERENCES", "KW_RENAME", "KW_RIGHT", "KW_SELECT", "KW_SET", 
        "KW_SMALLINT", "KW_TABLE", "KW_TEXT", "KW_THEN", "KW_TIME", "KW_TIMESTAMP", 
        "KW_TINYINT", "KW_TO", "KW_TRUE", "KW_UNION", "KW_UNIQUE", "KW_UPDATE", 
        "KW_VARCHAR", "KW_VARBINARY", "KW_WHEN", "KW_WHERE", "KW_WITH", 
        "EQ", "NEQ", "LT", "LTE", "GT", "GTE", "PLUS", "MINUS", "ASTERISK", 
        "SLASH", "PERCENT", "CONCAT", "QUESTION_MARK", "SEMICOLON", "STRING", 
        "BINARY_LITERAL", "INTEGER_VALUE", "DECIMAL_VALUE", "DOUBLE_VALUE", 
        "IDENTIFIER", "DIGIT_IDENTIFIER", "QUOTED_IDENTIFIER", "BACKQUOTED_IDENTIFIER", 
        "LINE_COMMENT", "BRACKETED_COMMENT", "WHITE_SPACE", "UNRECOGNIZED", 
        "DELIMITER"
    ];
    /**
     * Rule names by rule number, in the same order as the RULE_ constants. The runtime uses them
     * when it prints rule stacks and trees, so the order has to stay in step with the constants.
     */
    public static readonly ruleNames = [
        "program", "statements", "singleStatement", "statement", "queryStatement", 
        "withClause", "namedQuery", "queryNoWith", "queryTerm", "queryPrimary", 
        "querySpecification", "setQuantifier", "selectItem", "fromClause", 
        "relation", "joinType", "aliasedRelation", "relationPrimary", "whereClause", 
        "groupByClause", "havingClause", "orderByClause", "sortItem", "limitClause", 
        "insertStatement", "columnList", "updateStatement", "updateAssignment", 
        "deleteStatement", "createTableStatement", "tableElement", "columnDefinition", 
        "tableConstraint", "alterTableStatement", "dropTableStatement", 
        "expression", "booleanExpression", "predicatedExpression", "predicate", 
        "comparisonOperator", "valueExpression", "primaryExpression", "whenClause", 
        "subqueryExpression", "dataType", "properties", "property", "literal", 
        "identifier", "qualifiedName", "columnRef", "tableName", "tableNameCreate", 
        "nonReserved",
    ];

    /**
     * These getters give the runtime's base class instance-level access to data that is held once,
     * on the class. They hand out the shared arrays themselves, so a caller that changed an array
     * would change it for all parser instances.
     */
    public get grammarFileName(): string { return "GenericSql.g4"; }
    public get literalNames(): (string | null)[] { return GenericSqlParser.literalNames; }
    public get symbolicNames(): (string | null)[] { return GenericSqlParser.symbolicNames; }
    public get ruleNames(): string[] { return GenericSqlParser.ruleNames; }
    /**
     * Exposes the flat number form of the automaton; parsing itself works on the deserialized
     * object from the _ATN getter.
     */
    public get serializedATN(): number[] { return GenericSqlParser._serializedATN; }

    /**
     * Builds the exception thrown when a precedence check fails in relation, booleanExpression or
     * valueExpression. It is a RecognitionException, so the catch block of the same rule method
     * records it instead of letting it escape.
     */
    protected createFailedPredicateException(predicate?: string, message?: string): antlr.FailedPredicateException {
        return new antlr.FailedPredicateException(this, predicate, message);
    }

    /**
     * Binds the parser to a token stream. The stream is read lazily through LA, LT and consume,
     * and nothing is parsed until a rule method is called.
     */
    public constructor(input: antlr.TokenStream) {
        super(input);
        // The automaton and the table of learned DFAs are static and shared by all instances, so
        // what one parser learns about a decision speeds up the next. Only the simulator and its
        // prediction context cache are created per instance. Without this assignment the
        // adaptivePredict calls below would have no simulator to run on.
        this.interpreter = new antlr.ParserATNSimulator(this, GenericSqlParser._ATN, GenericSqlParser.decisionsToDFA, new antlr.PredictionContextCache());
    }
    /**
     * Entry rule for a whole script: zero or more statements followed by end of input. Empty input
     * is valid and gives a node whose sole child is the EOF token. The other rule methods have the
     * same frame of enter, parse, catch, exit that is explained here.
     */
    public program(): ProgramContext {
        // The new node takes the current node as its parent and the current state as the place it
        // was invoked from. Both are read before enterRule changes them, so this line has to come
        // first.
        let localContext = new ProgramContext(this.context, this.state);
        // Makes the new node current, records its first token and attaches it to the parent's
        // children when trees are being built. It is paired with the exitRule call in the finally
        // block.
        this.enterRule(localContext, 0, GenericSqlParser.RULE_program);
        let _la: number;
        try {
            this.enterOuterAlt(localContext, 1);
            {
            // The state number tells the error strategy and the predictor where in the rule the
            // parser stands. It has to be set before each sync, match or nested rule call, because
            // the set of expected tokens is worked out from it.
            this.state = 111;
            // Checks that the next token can follow at this point, before a decision is made. If
            // not, the default strategy may drop one stray token or raise a mismatch, so a single
            // typing error does not end the loop early.
            this.errorHandler.sync(this);
            _la = this.tokenStream.LA(1);
            // Tests whether the next token can start a statement. The first mask has bits 2, 7, 23
            // and 28 set, for '(', ALTER, CREATE and DELETE; the last, counted from 76, has bits
            // 0, 13 and 18 for SELECT, UPDATE and WITH; 32 is DROP and 49 is INSERT. JavaScript
            // shifts wrap at 32, so without the ~0x1F guard FIRST, type 39, would shift to bit 7
            // and pass as ALTER. End of input is -1 and fails the guards, which ends the loop.
            while ((((_la) & ~0x1F) === 0 && ((1 << _la) & 276824196) !== 0) || _la === 32 || _la === 49 || ((((_la - 76)) & ~0x1F) === 0 && ((1 << (_la - 76)) & 270337) !== 0)) {
                {
                {
                this.state = 108;
                this.statements();
                }
                }
                this.state = 113;
                // The check is repeated after each statement so that the loop condition sees a
                // token the grammar can accept, or the error is dealt with here rather than at the
                // EOF match.
                this.errorHandler.sync(this);
                _la = this.tokenStream.LA(1);
            }
            this.state = 114;
            // Demanding EOF is what turns leftover text into an error. Without it the parser would
            // stop quietly after the last statement it understood.
            this.match(GenericSqlParser.EOF);
            }
        }
        catch (re) {
            // Syntax errors are handled locally: the exception is stored on the node, reported to
            // the error listeners, and tokens are skipped until one that can follow this rule or
            // an enclosing one. The caller then continues as if the rule had ended, so a returned
            // node can be incomplete.
            if (re instanceof antlr.RecognitionException) {
                localContext.exception = re;
                this.errorHandler.reportError(this, re);
                this.errorHandler.recover(this, re);
            } else {
                // Errors that are not syntax errors, such as a programming mistake or a
                // cancellation raised by a listener or strategy, are passed on to the caller
                // untouched.
                throw re;
            }
        }
        finally {
            // Runs on success and on failure. It sets the last token of the node and restores the
            // parent context and the invoking state; if it were skipped, later nodes would be
            // attached below this one.
            this.exitRule();
        }
        return localContext;
    }
    /**
     * Wraps exactly one singleStatement, despite the plural name. A script with three statements
     * gives three StatementsContext children under the program node, one per turn of its loop.
     */
    public statements(): StatementsContext {
        let localContext = new StatementsContext(this.context, this.state);
        this.enterRule(localContext, 2, GenericSqlParser.RULE_statements);
        try {
            this.enterOuterAlt(localContext, 1);
            {
            this.state = 116;
            this.singleStatement();
            }
        }
        catch (re) {
            if (re instanceof antlr.RecognitionException) {
                localContext.exception = re;
                this.errorHandler.reportError(this, re);
                this.errorHandler.recover(this, re);
            } else {
                throw re;
            }
        }
        finally {
            this.exitRule();
        }
        return localContext;
    }
    /**
     * Parses one statement and an optional closing semicolon. Because the semicolon is optional,
     * SELECT 1 SELECT 2 is read as two statements: the second SELECT is reserved, cannot continue
     * the first query, and so starts a new turn in program.
     */
    public singleStatement(): SingleStatementContext {
        let localContext = new SingleStatementContext(this.context, this.state);
        this.enterRule(localContext, 4, GenericSqlParser.RULE_singleStatement);
        let _la: number;
        try {
            this.enterOuterAlt(localContext, 1);
            {
            this.state = 118;
            this.statement();
            this.state = 120;
            this.errorHandler.sync(this);
            _la = this.tokenStream.LA(1);
            // 108 is SEMICOLON. One token is enough to decide, and at most one semicolon is
            // consumed per statement; a second one in a row cannot start a statement and is
            // reported as an error.
            if (_la === 108) {
                {
                this.state = 119;
                this.match(GenericSqlParser.SEMICOLON);
                }
            }

            }
        }
        catch (re) {
            if (re instanceof antlr.RecognitionException) {
                localContext.exception = re;
                this.errorHandler.reportError(this, re);
                this.errorHandler.recover(this, re);
            } else {
                throw re;
            }
        }
        finally {
            this.exitRule();
        }
        return localContext;
    }
    /**
     * Routes to one of seven statement rules by the first token. Each alternative has its own
     * labelled node class, so listeners receive enterInsert, enterUpdate and so on rather than one
     * general statement event.
     */
    public statement(): StatementContext {
        let localContext = new StatementContext(this.context, this.state);
        this.enterRule(localContext, 6, GenericSqlParser.RULE_statement);
        try {
            this.state = 129;
            this.errorHandler.sync(this);
            // The first tokens of the seven alternatives do not overlap, so a plain switch does
            // the work and no deeper prediction is needed. '(' belongs to the query branch because
            // a query may be wrapped in parentheses.
            switch (this.tokenStream.LA(1)) {
            case GenericSqlParser.T__1:
            case GenericSqlParser.KW_SELECT:
            case GenericSqlParser.KW_WITH:
                // Replaces the generic node made at the top of the method with the labelled
                // subclass, which copies the parent and start information from it.
                localContext = new StatementDefaultContext(localContext);
                // Swaps the labelled node in for the generic one in the parent's child list and
                // makes it current. If this were left out, the children parsed next would hang on
                // the discarded generic node. The second argument records the number of the
                // alternative.
                this.enterOuterAlt(localContext, 1);
                {
                this.state = 122;
                this.queryStatement();
                }
                break;
            case GenericSqlParser.KW_INSERT:
                localContext = new InsertContext(localContext);
                this.enterOuterAlt(localContext, 2);
                {
                this.state = 123;
                this.insertStatement();
                }
                break;
            case GenericSqlParser.KW_UPDATE:
                localContext = new UpdateContext(localContext);
                this.enterOuterAlt(localContext, 3);
                {
                this.state = 124;
                this.updateStatement();
                }
                break;
            case GenericSqlParser.KW_DELETE:
                localContext = new DeleteContext(localContext);
                this.enterOuterAlt(localContext, 4);
                {
                this.state = 125;
                this.deleteStatement();
                }
                break;
            case GenericSqlParser.KW_CREATE:
                localContext = new CreateTableContext(localContext);
                this.enterOuterAlt(localContext, 5);
                {
                this.state = 126;
                this.createTableStatement();
                }
                break;
            case GenericSqlParser.KW_ALTER:
                localContext = new AlterTableContext(localContext);
                this.enterOuterAlt(localContext, 6);
                {
                this.state = 127;
                this.alterTableStatement();
                }
                break;
            case GenericSqlParser.KW_DROP:
                localContext = new DropTableContext(localContext);
                this.enterOuterAlt(localContext, 7);
                {
                this.state = 128;
                this.dropTableStatement();
                }
                break;
            default:
                // A token that starts no statement lands here. The catch block stores the error on
                // the generic StatementContext, since no labelled node has been created yet, so
                // such a node has no statement-specific listener events.
                throw new antlr.NoViableAltException(this);
            }
        }
        catch (re) {
            if (re instanceof antlr.RecognitionException) {
                localContext.exception = re;
                this.errorHandler.reportError(this, re);
                this.errorHandler.recover(this, re);
            } else {
                throw re;
            }
        }
        finally {
            this.exitRule();
        }
        return localContext;
    }
    /**
     * Parses a full query: an optional WITH clause and then the set-operation chain. It is the
     * recursive entry point for nested queries in parentheses, in FROM, IN, EXISTS, INSERT and in
     * the named queries of WITH, so a WITH clause is accepted at each of those places.
     */
    public queryStatement(): QueryStatementContext {
        let localContext = new QueryStatementContext(this.context, this.state);
        this.enterRule(localContext, 8, GenericSqlParser.RULE_queryStatement);
        let _la: number;
        try {
            this.enterOuterAlt(localContext, 1);
            {
            this.state = 132;
            this.errorHandler.sync(this);
            _la = this.tokenStream.LA(1);
            // 94 is WITH. The keyword is reserved, so seeing it here cannot mean a name.
            if (_la === 94) {
                {
                this.state = 131;
                this.withClause();
                }
            }

            this.state = 134;
            this.queryNoWith();
            }
        }
        catch (re) {
            if (re instanceof antlr.RecognitionException) {
                localContext.exception = re;
                this.errorHandler.reportError(this, re);
                this.errorHandler.recover(this, re);
            } else {
                throw re;
            }
        }
        finally {
            this.exitRule();
        }
        return localContext;
    }
    /**
     * Parses WITH, an optional RECURSIVE and one or more named queries separated by commas. The
     * RECURSIVE flag belongs to the clause as a whole and is not tied to a particular named query.
     */
    public withClause(): WithClauseContext {
        let localContext = new WithClauseContext(this.context, this.state);
        this.enterRule(localContext, 10, GenericSqlParser.RULE_withClause);
        let _la: number;
        try {
            this.enterOuterAlt(localContext, 1);
            {
            this.state = 136;
            this.match(GenericSqlParser.KW_WITH);
            this.state = 138;
            this.errorHandler.sync(this);
            _la = this.tokenStream.LA(1);
            // 72 is RECURSIVE. It is not among the non-reserved words, so it cannot be the name of
            // the first query and one token settles the choice.
            if (_la === 72) {
                {
                this.state = 137;
                this.match(GenericSqlParser.KW_RECURSIVE);
                }
            }

            this.state = 140;
            this.namedQuery();
            this.state = 145;
            this.errorHandler.sync(this);
            _la = this.tokenStream.LA(1);
            // 1 is the comma. The same loop shape is used for the other comma lists: one element
            // is parsed before the loop, then a comma always demands another element, so a
            // trailing comma is an error.
            while (_la === 1) {
                {
                {
                this.state = 141;
                this.match(GenericSqlParser.T__0);
                this.state = 142;
                this.namedQuery();
                }
                }
                this.state = 147;
                this.errorHandler.sync(this);
                _la = this.tokenStream.LA(1);
            }
            }
        }
        catch (re) {
            if (re instanceof antlr.RecognitionException) {
                localContext.exception = re;
                this.errorHandler.reportError(this, re);
                this.errorHandler.recover(this, re);
            } else {
                throw re;
            }
        }
        finally {
            this.exitRule();
        }
        return localContext;
    }
    /**
     * Parses name AS ( query ). No column list is accepted between the name and AS. The body goes
     * through queryStatement, so a named query can itself begin with WITH.
     */
    public namedQuery(): NamedQueryContext {
        let localContext = new NamedQueryContext(this.context, this.state);
        this.enterRule(localContext, 12, GenericSqlParser.RULE_namedQuery);
        try {
            this.enterOuterAlt(localContext, 1);
            {
            this.state = 148;
            // Keeps the name under a label as well as in the child list, so that tree consumers
            // can tell it by role.
            localContext._name = this.identifier();
            this.state = 149;
            this.match(GenericSqlParser.KW_AS);
            this.state = 150;
            this.match(GenericSqlParser.T__1);
            this.state = 151;
            this.queryStatement();
            this.state = 152;
            this.match(GenericSqlParser.T__2);
            }
        }
        catch (re) {
            if (re instanceof antlr.RecognitionException) {
                localContext.exception = re;
                this.errorHandler.reportError(this, re);
                this.errorHandler.recover(this, re);
            } else {
                throw re;
            }
        }
        finally {
            this.exitRule();
        }
        return localContext;
    }
    /**
     * Parses a chain of query terms joined by UNION, INTERSECT or EXCEPT. The three operators
     * share one loop and one node, so the tree is flat and gives INTERSECT no priority: a UNION b
     * INTERSECT c yields one node with three terms in source order, and a consumer has to apply
     * its own precedence.
     */
    public queryNoWith(): QueryNoWithContext {
        let localContext = new QueryNoWithContext(this.context, this.state);
        this.enterRule(localContext, 14, GenericSqlParser.RULE_queryNoWith);
        let _la: number;
        try {
            this.enterOuterAlt(localContext, 1);
            {
            this.state = 154;
            this.queryTerm();
            this.state = 162;
            this.errorHandler.sync(this);
            _la = this.tokenStream.LA(1);
            // 36 is EXCEPT, 52 is INTERSECT and 87 is UNION. Any other token ends the chain, and a
            // chain of length one is a plain query.
            while (_la === 36 || _la === 52 || _la === 87) {
                {
                {
                this.state = 155;
                _la = this.tokenStream.LA(1);
                // Repeats the test of the loop condition for the token set itself. Nothing has
                // been consumed in between, so the consuming branch is the one taken here.
                if(!(_la === 36 || _la === 52 || _la === 87)) {
                this.errorHandler.recoverInline(this);
                }
                else {
                    // reportMatch tells the error strategy that a token was accepted, which ends
                    // its error recovery mode; until then further errors would be kept quiet.
                    // consume then adds the operator token to the node and moves on.
                    this.errorHandler.reportMatch(this);
                    this.consume();
                }
                this.state = 157;
                this.errorHandler.sync(this);
                _la = this.tokenStream.LA(1);
                // 6 is ALL, the only modifier accepted after a set operator. It becomes a direct
                // child of the chain node, next to the operator before it.
                if (_la === 6) {
                    {
                    this.state = 156;
                    this.match(GenericSqlParser.KW_ALL);
                    }
                }

                this.state = 159;
                this.queryTerm();
                }
                }
                this.state = 164;
                this.errorHandler.sync(this);
                _la = this.tokenStream.LA(1);
            }
            }
        }
        catch (re) {
            if (re instanceof antlr.RecognitionException) {
                localContext.exception = re;
                this.errorHandler.reportError(this, re);
                this.errorHandler.recover(this, re);
            } else {
                throw re;
            }
        }
        finally {
            this.exitRule();
        }
        return localContext;
    }
    /**
     * A pass-through level with a single queryPrimary child. It marks one operand of a set
     * operation, so the number of QueryTermContext children equals the number of operands.
     */
    public queryTerm(): QueryTermContext {
        let localContext = new QueryTermContext(this.context, this.state);
        this.enterRule(localContext, 16, GenericSqlParser.RULE_queryTerm);
        try {
            this.enterOuterAlt(localContext, 1);
            {
            this.state = 165;
            this.queryPrimary();
            }
        }
        catch (re) {
            if (re instanceof antlr.RecognitionException) {
                localContext.exception = re;
                this.errorHandler.reportError(this, re);
                this.errorHandler.recover(this, re);
            } else {
                throw re;
            }
        }
        finally {
            this.exitRule();
        }
        return localContext;
    }
    /**
     * Parses either a SELECT block or a query in parentheses. The two start with different tokens,
     * so the switch on one token is enough.
     */
    public queryPrimary(): QueryPrimaryContext {
        let localContext = new QueryPrimaryContext(this.context, this.state);
        this.enterRule(localContext, 18, GenericSqlParser.RULE_queryPrimary);
        try {
            this.state = 172;
            this.errorHandler.sync(this);
            switch (this.tokenStream.LA(1)) {
            case GenericSqlParser.KW_SELECT:
                this.enterOuterAlt(localContext, 1);
                {
                this.state = 167;
                this.querySpecification();
                }
                break;
            case GenericSqlParser.T__1:
                this.enterOuterAlt(localContext, 2);
                {
                this.state = 168;
                this.match(GenericSqlParser.T__1);
                this.state = 169;
                // Parentheses lead back to queryStatement, so they can hold a whole chain with its
                // own WITH clause. This is how the user overrides the flat order of set
                // operations, as in a EXCEPT (b UNION c).
                this.queryStatement();
                this.state = 170;
                this.match(GenericSqlParser.T__2);
                }
                break;
            default:
                throw new antlr.NoViableAltException(this);
            }
        }
        catch (re) {
            if (re instanceof antlr.RecognitionException) {
                localContext.exception = re;
                this.errorHandler.reportError(this, re);
                this.errorHandler.recover(this, re);
            } else {
                throw re;
            }
        }
        finally {
            this.exitRule();
        }
        return localContext;
    }
    /**
     * Parses one SELECT block with its clauses in fixed order: FROM, WHERE, GROUP BY, HAVING,
     * ORDER BY, LIMIT. Each clause is optional on its own and is tested once, so a clause written
     * out of order is not picked up here. ORDER BY and LIMIT belong to this block; after a UNION
     * they are therefore found in the node of the last SELECT and not on the chain.
     */
    public querySpecification(): QuerySpecificationContext {
        let localContext = new QuerySpecificationContext(this.context, this.state);
        this.enterRule(localContext, 20, GenericSqlParser.RULE_querySpecification);
        let _la: number;
        try {
            this.enterOuterAlt(localContext, 1);
            {
            this.state = 174;
            this.match(GenericSqlParser.KW_SELECT);
            this.state = 176;
            this.errorHandler.sync(this);
            // ALL is also a non-reserved word, so one token does not tell a quantifier from a
            // column. For SELECT ALL a the predictor enters the quantifier, while for SELECT ALL
            // FROM t it skips it, since FROM cannot be a select item, and ALL becomes a column
            // reference.
            switch (this.interpreter.adaptivePredict(this.tokenStream, 9, this.context) ) {
            case 1:
                {
                this.state = 175;
                this.setQuantifier();
                }
                break;
            }
            this.state = 178;
            this.selectItem();
            this.state = 183;
            this.errorHandler.sync(this);
            _la = this.tokenStream.LA(1);
            // Further select items follow after commas. At least one item is required, because the
            // first is parsed before the loop.
            while (_la === 1) {
                {
                {
                this.state = 179;
                this.match(GenericSqlParser.T__0);
                this.state = 180;
                this.selectItem();
                }
                }
                this.state = 185;
                this.errorHandler.sync(this);
                _la = this.tokenStream.LA(1);
            }
            this.state = 187;
            this.errorHandler.sync(this);
            _la = this.tokenStream.LA(1);
            // 42 is FROM. A SELECT without FROM is valid, as in SELECT 1.
            if (_la === 42) {
                {
                this.state = 186;
                this.fromClause();
                }
            }

            this.state = 190;
            this.errorHandler.sync(this);
            _la = this.tokenStream.LA(1);
            if (_la === 93) {
                {
                this.state = 189;
                this.whereClause();
                }
            }

            this.state = 193;
            this.errorHandler.sync(this);
            _la = this.tokenStream.LA(1);
            if (_la === 44) {
                {
                this.state = 192;
                this.groupByClause();
                }
            }

            this.state = 196;
            this.errorHandler.sync(this);
            _la = this.tokenStream.LA(1);
            // 45 is HAVING. It is tested independently of GROUP BY, so the grammar accepts HAVING
            // without grouping and leaves the judgement to later stages.
            if (_la === 45) {
                {
                this.state = 195;
                this.havingClause();
                }
            }

            this.state = 199;
            this.errorHandler.sync(this);
            _la = this.tokenStream.LA(1);
            if (_la === 69) {
                {
                this.state = 198;
                this.orderByClause();
                }
            }

            this.state = 202;
            this.errorHandler.sync(this);
            _la = this.tokenStream.LA(1);
            // 60 is LIMIT. The word is non-reserved, so by the time this test runs the alias
            // decisions in selectItem and aliasedRelation must already have left it alone.
            if (_la === 60) {
                {
                this.state = 201;
                this.limitClause();
                }
            }

            }
        }
        catch (re) {
            if (re instanceof antlr.RecognitionException) {
                localContext.exception = re;
                this.errorHandler.reportError(this, re);
                this.errorHandler.recover(this, re);
            } else {
                throw re;
            }
        }
        finally {
            this.exitRule();
        }
        return localContext;
    }
    /**
     * Consumes one ALL or DISTINCT. It is called from SELECT, GROUP BY and function arguments, and
     * the callers decide whether a quantifier is present at all.
     */
    public setQuantifier(): SetQuantifierContext {
        let localContext = new SetQuantifierContext(this.context, this.state);
        this.enterRule(localContext, 22, GenericSqlParser.RULE_setQuantifier);
        let _la: number;
        try {
            this.enterOuterAlt(localContext, 1);
            {
            this.state = 204;
            _la = this.tokenStream.LA(1);
            // 6 is ALL and 30 is DISTINCT. If neither is next, recoverInline tries to drop one
            // stray token or to act as if the missing token were there, and otherwise raises a
            // mismatch for the catch block.
            if(!(_la === 6 || _la === 30)) {
            this.errorHandler.recoverInline(this);
            }
            else {
                this.errorHandler.reportMatch(this);
                this.consume();
            }
            }
        }
        catch (re) {
            if (re instanceof antlr.RecognitionException) {
                localContext.exception = re;
                this.errorHandler.reportError(this, re);
                this.errorHandler.recover(this, re);
            } else {
                throw re;
            }
        }
        finally {
            this.exitRule();
        }
        return localContext;
    }
    /**
     * Parses one output column: an expression with optional alias, a qualified star such as t.*,
     * or a bare star. The class has no labelled subclasses, so consumers tell the three forms
     * apart by which accessors return null.
     */
    public selectItem(): SelectItemContext {
        let localContext = new SelectItemContext(this.context, this.state);
        this.enterRule(localContext, 24, GenericSqlParser.RULE_selectItem);
        let _la: number;
        try {
            this.state = 218;
            this.errorHandler.sync(this);
            // An expression and a qualified star can share a prefix of any length: s.t.a and s.t.*
            // differ only in their last token. The predictor therefore looks as far ahead as
            // needed before choosing 1 for an expression, 2 for a qualified star and 3 for a bare
            // star.
            switch (this.interpreter.adaptivePredict(this.tokenStream, 19, this.context) ) {
            case 1:
                this.enterOuterAlt(localContext, 1);
                {
                this.state = 206;
                this.expression();
                this.state = 211;
                this.errorHandler.sync(this);
                // Decides whether an alias follows. The alias may be a non-reserved word, so more
                // than one token can be needed: in SELECT a LIMIT 5 the word LIMIT could be an
                // alias, but the 5 after it rules that out and the alias is skipped.
                switch (this.interpreter.adaptivePredict(this.tokenStream, 18, this.context) ) {
                case 1:
                    {
                    this.state = 208;
                    this.errorHandler.sync(this);
                    _la = this.tokenStream.LA(1);
                    // 9 is AS, which is optional. Both a AS b and a b give the same node apart
                    // from the AS token.
                    if (_la === 9) {
                        {
                        this.state = 207;
                        this.match(GenericSqlParser.KW_AS);
                        }
                    }

                    this.state = 210;
                    this.identifier();
                    }
                    break;
                }
                }
                break;
            case 2:
                this.enterOuterAlt(localContext, 2);
                {
                this.state = 213;
                this.qualifiedName();
                this.state = 214;
                // The dot before the star is consumed here and not by qualifiedName, which stops
                // when the dot is not followed by an identifier.
                this.match(GenericSqlParser.T__3);
                this.state = 215;
                this.match(GenericSqlParser.ASTERISK);
                }
                break;
            case 3:
                this.enterOuterAlt(localContext, 3);
                {
                this.state = 217;
                this.match(GenericSqlParser.ASTERISK);
                }
                break;
            }
        }
        catch (re) {
            if (re instanceof antlr.RecognitionException) {
                localContext.exception = re;
                this.errorHandler.reportError(this, re);
                this.errorHandler.recover(this, re);
            } else {
                throw re;
            }
        }
        finally {
            this.exitRule();
        }
        return localContext;
    }
    /**
     * Parses FROM and one or more relations separated by commas. Joins are handled inside
     * relation, so FROM a, b JOIN c ON x gives two children: a, and the join of b and c.
     */
    public fromClause(): FromClauseContext {
        let localContext = new FromClauseContext(this.context, this.state);
        this.enterRule(localContext, 26, GenericSqlParser.RULE_fromClause);
        let _la: number;
        try {
            this.enterOuterAlt(localContext, 1);
            {
            this.state = 220;
            this.match(GenericSqlParser.KW_FROM);
            this.state = 221;
            // Precedence 0 lets the relation take as many joins as follow it. The comma is no join
            // operator and so ends the relation.
            this.relation(0);
            this.state = 226;
            this.errorHandler.sync(this);
            _la = this.tokenStream.LA(1);
            while (_la === 1) {
                {
                {
                this.state = 222;
                this.match(GenericSqlParser.T__0);
                this.state = 223;
                this.relation(0);
                }
                }
                this.state = 228;
                this.errorHandler.sync(this);
                _la = this.tokenStream.LA(1);
            }
            }
        }
        catch (re) {
            if (re instanceof antlr.RecognitionException) {
                localContext.exception = re;
                this.errorHandler.reportError(this, re);
                this.errorHandler.recover(this, re);
            } else {
                throw re;
            }
        }
        finally {
            this.exitRule();
        }
        return localContext;
    }

    public relation(): RelationContext;
    public relation(_p: number): RelationContext;
    /**
     * Parses a relation with any joins after it. The rule refers to itself on the left, so it is
     * written as a loop: one simple relation is read first, and each join then wraps what has been
     * read so far as its left side. For a JOIN b ON x JOIN c ON y the result is a join whose left
     * side is the join of a and b.
     */
    public relation(_p?: number): RelationContext {
        // A call without an argument means the lowest precedence, under which no join is refused.
        if (_p === undefined) {
            _p = 0;
        }

        // The parent context and state are saved before anything changes, because the loop builds
        // several nodes that all have to be created with the same parent, and the finally block
        // has to return to it.
        let parentContext = this.context;
        let parentState = this.state;
        let localContext = new RelationContext(this.context, parentState);
        let previousContext = localContext;
        // Start state of the rule, twice the rule number 14. It is handed to
        // pushNewRecursionContext so that each wrapped left operand looks as if it had been
        // invoked from the start of the rule.
        let _startState = 28;
        // Differs from enterRule in two ways: it pushes the precedence onto a stack for the
        // precpred checks, and it does not attach the node to the parent yet, because the final
        // outermost node is not known until the loop ends.
        this.enterRecursionRule(localContext, 28, GenericSqlParser.RULE_relation, _p);
        try {
            let alternative: number;
            this.enterOuterAlt(localContext, 1);
            {
            {
            // The operand read first gets the labelled class for a relation without a join.
            localContext = new SimpleRelationContext(localContext);
            // In this rule the labelled node is made current by hand. No enterOuterAlt is needed,
            // since the node is not in the parent's child list at this point.
            this.context = localContext;
            previousContext = localContext;

            this.state = 230;
            this.aliasedRelation();
            }
            // The operand ends at the token consumed last, so its stop token is set here. No
            // exitRule runs for it, which would otherwise do that.
            this.context!.stop = this.tokenStream.LT(-1);
            this.state = 241;
            this.errorHandler.sync(this);
            // Alternative 1 means another join follows, 2 means leave the loop. The decision takes
            // the precedence of the current call into account.
            alternative = this.interpreter.adaptivePredict(this.tokenStream, 21, this.context);
            // INVALID_ALT_NUMBER also ends the loop, so a failed prediction cannot make it spin.
            while (alternative !== 2 && alternative !== antlr.ATN.INVALID_ALT_NUMBER) {
                if (alternative === 1) {
                    // Listeners attached during parsing get the exit event of the finished left
                    // operand now, before it is placed under a new join node. Without this, such
                    // listeners would see the new node entered while the old one was still open.
                    if (this._parseListeners != null) {
                        this.triggerExitRuleEvent();
                    }
                    // Remembers the finished operand, which becomes the left side of the node
                    // created next.
                    previousContext = localContext;
                    {
                    {
                    // The join node is built from a temporary RelationContext that carries the
                    // saved parent and state, so it takes the place in the tree that the left
                    // operand had until now.
                    localContext = new JoinRelationContext(new RelationContext(parentContext, parentState));
                    (localContext as JoinRelationContext)._left = previousContext;
                    // Re-parents the previous node under the join, adds it as the first child,
                    // copies its start token and makes the join current. Joins therefore nest to
                    // the left, and relation(0) on a join node returns its left side.
                    this.pushNewRecursionContext(localContext, _startState, GenericSqlParser.RULE_relation);
                    this.state = 232;
                    // Guards the join at level 2. With the 0 that all callers in this class pass,
                    // 2 >= 0 holds; a call with 3 would refuse to take the join.
                    if (!(this.precpred(this.context, 2))) {
                        throw this.createFailedPredicateException("this.precpred(this.context, 2)");
                    }
                    this.state = 233;
                    this.joinType();
                    this.state = 234;
                    this.match(GenericSqlParser.KW_JOIN);
                    this.state = 235;
                    // The right side restarts at precedence 0 because it is closed off by ON and
                    // is not the last part of the alternative. In a JOIN b JOIN c ON x ON y it
                    // therefore takes b JOIN c ON x as a whole, and the last ON belongs to the
                    // outer join.
                    (localContext as JoinRelationContext)._right = this.relation(0);
                    this.state = 236;
                    // ON with a condition is a required part of the join alternative; a missing ON
                    // is reported as a syntax error.
                    this.match(GenericSqlParser.KW_ON);
                    this.state = 237;
                    // Parses the full condition. It ends at the first token that cannot continue
                    // an expression, for example the next JOIN, which the loop then picks up.
                    (localContext as JoinRelationContext)._condition = this.expression();
                    }
                    }
                }
                this.state = 243;
                this.errorHandler.sync(this);
                // Asks again with the same decision number, since after each join the parser
                // stands at the same choice as before.
                alternative = this.interpreter.adaptivePredict(this.tokenStream, 21, this.context);
            }
            }
        }
        catch (re) {
            if (re instanceof antlr.RecognitionException) {
                localContext.exception = re;
                this.errorHandler.reportError(this, re);
                this.errorHandler.recover(this, re);
            } else {
                throw re;
            }
        }
        finally {
            // Pops the precedence, restores the caller's context and only now attaches the
            // outermost node to the parent. It takes the place of exitRule for left-recursive
            // rules.
            this.unrollRecursionContexts(parentContext);
        }
        return localContext;
    }
    /**
     * Parses the words before JOIN but not JOIN itself, which the relation rule matches. The class
     * has no labelled subclasses, so the kind of join is read from which keyword accessor is not
     * null.
     */
    public joinType(): JoinTypeContext {
        let localContext = new JoinTypeContext(this.context, this.state);
        this.enterRule(localContext, 30, GenericSqlParser.RULE_joinType);
        let _la: number;
        try {
            this.state = 260;
            this.errorHandler.sync(this);
            switch (this.tokenStream.LA(1)) {
            case GenericSqlParser.KW_INNER:
            // Seeing JOIN directly means that no type was written. The alternative then consumes
            // nothing and gives a node without children, which stands for the default join.
            case GenericSqlParser.KW_JOIN:
                this.enterOuterAlt(localContext, 1);
                {
                this.state = 245;
                this.errorHandler.sync(this);
                _la = this.tokenStream.LA(1);
                if (_la === 48) {
                    {
                    this.state = 244;
                    this.match(GenericSqlParser.KW_INNER);
                    }
                }

                }
                break;
            case GenericSqlParser.KW_LEFT:
                this.enterOuterAlt(localContext, 2);
                {
                this.state = 247;
                this.match(GenericSqlParser.KW_LEFT);
                this.state = 249;
                this.errorHandler.sync(this);
                _la = this.tokenStream.LA(1);
                // 70 is OUTER. It is a noise word here and after RIGHT and FULL as well: the join
                // kind is fixed by the word before it, so consumers should test KW_LEFT and not
                // KW_OUTER.
                if (_la === 70) {
                    {
                    this.state = 248;
                    this.match(GenericSqlParser.KW_OUTER);
                    }
                }

                }
                break;
            case GenericSqlParser.KW_RIGHT:
                this.enterOuterAlt(localContext, 3);
                {
                this.state = 251;
                this.match(GenericSqlParser.KW_RIGHT);
                this.state = 253;
                this.errorHandler.sync(this);
                _la = this.tokenStream.LA(1);
                if (_la === 70) {
                    {
                    this.state = 252;
                    this.match(GenericSqlParser.KW_OUTER);
                    }
                }

                }
                break;
            case GenericSqlParser.KW_FULL:
                this.enterOuterAlt(localContext, 4);
                {
                this.state = 255;
                this.match(GenericSqlParser.KW_FULL);
                this.state = 257;
                this.errorHandler.sync(this);
                _la = this.tokenStream.LA(1);
                if (_la === 70) {
                    {
                    this.state = 256;
                    this.match(GenericSqlParser.KW_OUTER);
                    }
                }

                }
                break;
            case GenericSqlParser.KW_CROSS:
                this.enterOuterAlt(localContext, 5);
                {
                this.state = 259;
                this.match(GenericSqlParser.KW_CROSS);
                }
                break;
            default:
                // A token that starts none of the five forms cannot introduce a join; the error is
                // kept on this node, and the relation rule goes on to look for JOIN.
                throw new antlr.NoViableAltException(this);
            }
        }
        catch (re) {
            if (re instanceof antlr.RecognitionException) {
                localContext.exception = re;
                this.errorHandler.reportError(this, re);
                this.errorHandler.recover(this, re);
            } else {
                throw re;
            }
        }
        finally {
            this.exitRule();
        }
        return localContext;
    }
    /**
     * Parses a table or subquery with an optional alias, with or without AS. No column list is
     * accepted after the alias.
     */
    public aliasedRelation(): AliasedRelationContext {
        let localContext = new AliasedRelationContext(this.context, this.state);
        this.enterRule(localContext, 32, GenericSqlParser.RULE_aliasedRelation);
        let _la: number;
        try {
            this.enterOuterAlt(localContext, 1);
            {
            this.state = 262;
            this.relationPrimary();
            this.state = 267;
            this.errorHandler.sync(this);
            // Several words that can follow a relation are non-reserved and could also be an
            // alias, so a single token is not enough. In FROM t LIMIT 5 the number after LIMIT
            // shows that LIMIT starts a clause, and the alias is skipped.
            switch (this.interpreter.adaptivePredict(this.tokenStream, 28, this.context) ) {
            case 1:
                {
                this.state = 264;
                this.errorHandler.sync(this);
                _la = this.tokenStream.LA(1);
                if (_la === 9) {
                    {
                    this.state = 263;
                    this.match(GenericSqlParser.KW_AS);
                    }
                }

                this.state = 266;
                // The alias is the only identifier that is a direct child of this node; the parts
                // of the table name lie deeper, under relationPrimary.
                this.identifier();
                }
                break;
            }
            }
        }
        catch (re) {
            if (re instanceof antlr.RecognitionException) {
                localContext.exception = re;
                this.errorHandler.reportError(this, re);
                this.errorHandler.recover(this, re);
            } else {
                throw re;
            }
        }
        finally {
            this.exitRule();
        }
        return localContext;
    }
    /**
     * Parses the smallest FROM item: a table name or a query in parentheses. A join in parentheses
     * is not accepted, because '(' leads straight to queryStatement.
     */
    public relationPrimary(): RelationPrimaryContext {
        let localContext = new RelationPrimaryContext(this.context, this.state);
        this.enterRule(localContext, 34, GenericSqlParser.RULE_relationPrimary);
        try {
            this.state = 274;
            this.errorHandler.sync(this);
            switch (this.tokenStream.LA(1)) {
            // The long list of cases is the set of tokens that can start an identifier: 43
            // non-reserved keywords and the four identifier spellings. The same set appears in
            // identifier and in the masks of nonReserved, and a word made non-reserved has to be
            // added in all of these places.
            case GenericSqlParser.KW_ADD:
            case GenericSqlParser.KW_ALL:
            case GenericSqlParser.KW_ASC:
            case GenericSqlParser.KW_BIGINT:
            case GenericSqlParser.KW_BINARY:
            case GenericSqlParser.KW_BOOLEAN:
            case GenericSqlParser.KW_BY:
            case GenericSqlParser.KW_CHAR:
            case GenericSqlParser.KW_COALESCE:
            case GenericSqlParser.KW_COLUMN:
            case GenericSqlParser.KW_CROSS:
            case GenericSqlParser.KW_DATE:
            case GenericSqlParser.KW_DECIMAL:
            case GenericSqlParser.KW_DEFAULT:
            case GenericSqlParser.KW_DESC:
            case GenericSqlParser.KW_DOUBLE:
            case GenericSqlParser.KW_FALSE:
            case GenericSqlParser.KW_FIRST:
            case GenericSqlParser.KW_FLOAT:
            case GenericSqlParser.KW_FULL:
            case GenericSqlParser.KW_IF:
            case GenericSqlParser.KW_INT:
            case GenericSqlParser.KW_INTEGER:
            case GenericSqlParser.KW_KEY:
            case GenericSqlParser.KW_LAST:
            case GenericSqlParser.KW_LEFT:
            case GenericSqlParser.KW_LIMIT:
            case GenericSqlParser.KW_NULLIF:
            case GenericSqlParser.KW_NULLS:
            case GenericSqlParser.KW_NUMERIC:
            case GenericSqlParser.KW_OFFSET:
            case GenericSqlParser.KW_OUTER:
            case GenericSqlParser.KW_RIGHT:
            case GenericSqlParser.KW_SMALLINT:
            case GenericSqlParser.KW_TEXT:
            case GenericSqlParser.KW_TIME:
            case GenericSqlParser.KW_TIMESTAMP:
            case GenericSqlParser.KW_TINYINT:
            case GenericSqlParser.KW_TO:
            case GenericSqlParser.KW_TRUE:
            case GenericSqlParser.KW_UNIQUE:
            case GenericSqlParser.KW_VARCHAR:
            case GenericSqlParser.KW_VARBINARY:
            case GenericSqlParser.IDENTIFIER:
            case GenericSqlParser.DIGIT_IDENTIFIER:
            case GenericSqlParser.QUOTED_IDENTIFIER:
            case GenericSqlParser.BACKQUOTED_IDENTIFIER:
                localContext = new TableNameRelationContext(localContext);
                this.enterOuterAlt(localContext, 1);
                {
                this.state = 269;
                this.tableName();
                }
                break;
            case GenericSqlParser.T__1:
                // The parentheses are matched here, outside the query node, so the token range of
                // the nested query does not include them.
                localContext = new SubqueryRelationContext(localContext);
                this.enterOuterAlt(localContext, 2);
                {
                this.state = 270;
                this.match(GenericSqlParser.T__1);
                this.state = 271;
                this.queryStatement();
                this.state = 272;
                this.match(GenericSqlParser.T__2);
                }
                break;
            // Reserved words such as SELECT or WHERE end up here when the table name was
            // forgotten, as in FROM WHERE a = 1.
            default:
                throw new antlr.NoViableAltException(this);
            }
        }
        catch (re) {
            if (re instanceof antlr.RecognitionException) {
                localContext.exception = re;
                this.errorHandler.reportError(this, re);
                this.errorHandler.recover(this, re);
            } else {
                throw re;
            }
        }
        finally {
            this.exitRule();
        }
        return localContext;
    }
    /**
     * Parses WHERE and one expression. SELECT, UPDATE and DELETE share it, so a listener on the
     * where clause sees conditions from all three and has to look at the parent to know which
     * statement it is in.
     */
    public whereClause(): WhereClauseContext {
        let localContext = new WhereClauseContext(this.context, this.state);
        this.enterRule(localContext, 36, GenericSqlParser.RULE_whereClause);
        try {
            this.enterOuterAlt(localContext, 1);
            {
            this.state = 276;
            this.match(GenericSqlParser.KW_WHERE);
            this.state = 277;
            this.expression();
            }
        }
        catch (re) {
            if (re instanceof antlr.RecognitionException) {
                localContext.exception = re;
                this.errorHandler.reportError(this, re);
                this.errorHandler.recover(this, re);
            } else {
                throw re;
            }
        }
        finally {
            this.exitRule();
        }
        return localContext;
    }
    /**
     * Parses GROUP BY, an optional ALL or DISTINCT and one or more expressions. The grouping items
     * are ordinary expressions, so GROUP BY 1 gives an integer literal and not a special position
     * node.
     */
    public groupByClause(): GroupByClauseContext {
        let localContext = new GroupByClauseContext(this.context, this.state);
        this.enterRule(localContext, 38, GenericSqlParser.RULE_groupByClause);
        let _la: number;
        try {
            this.enterOuterAlt(localContext, 1);
            {
            this.state = 279;
            this.match(GenericSqlParser.KW_GROUP);
            this.state = 280;
            this.match(GenericSqlParser.KW_BY);
            this.state = 282;
            this.errorHandler.sync(this);
            // As with SELECT, ALL may be a quantifier or a column name. GROUP BY ALL a takes it as
            // the quantifier, and GROUP BY ALL at the end of the query takes it as a column,
            // because an expression is still required after a quantifier.
            switch (this.interpreter.adaptivePredict(this.tokenStream, 30, this.context) ) {
            case 1:
                {
                this.state = 281;
                this.setQuantifier();
                }
                break;
            }
            this.state = 284;
            this.expression();
            this.state = 289;
            this.errorHandler.sync(this);
            _la = this.tokenStream.LA(1);
            while (_la === 1) {
                {
                {
                this.state = 285;
                this.match(GenericSqlParser.T__0);
                this.state = 286;
                this.expression();
                }
                }
                this.state = 291;
                this.errorHandler.sync(this);
                _la = this.tokenStream.LA(1);
            }
            }
        }
        catch (re) {
            if (re instanceof antlr.RecognitionException) {
                localContext.exception = re;
                this.errorHandler.reportError(this, re);
                this.errorHandler.recover(this, re);
            } else {
                throw re;
            }
        }
        finally {
            this.exitRule();
        }
        return localContext;
    }
    /**
     * Parses HAVING and one expression, with the same expression rule as WHERE. Whether aggregates
     * are allowed is not checked by the grammar in either place.
     */
    public havingClause(): HavingClauseContext {
        let localContext = new HavingClauseContext(this.context, this.state);
        this.enterRule(localContext, 40, GenericSqlParser.RULE_havingClause);
        try {
            this.enterOuterAlt(localContext, 1);
            {
            this.state = 292;
            this.match(GenericSqlParser.KW_HAVING);
            this.state = 293;
            this.expression();
            }
        }
        catch (re) {
            if (re instanceof antlr.RecognitionException) {
                localContext.exception = re;
                this.errorHandler.reportError(this, re);
                this.errorHandler.recover(this, re);
            } else {
                throw re;
            }
        }
        finally {
            this.exitRule();
        }
        return localContext;
    }
    /**
     * Parses ORDER BY and one or more sort items. The direction belongs to each item, so ORDER BY
     * a, b DESC marks only b as descending.
     */
    public orderByClause(): OrderByClauseContext {
        let localContext = new OrderByClauseContext(this.context, this.state);
        this.enterRule(localContext, 42, GenericSqlParser.RULE_orderByClause);
        let _la: number;
        try {
            this.enterOuterAlt(localContext, 1);
            {
            this.state = 295;
            this.match(GenericSqlParser.KW_ORDER);
            this.state = 296;
            this.match(GenericSqlParser.KW_BY);
            this.state = 297;
            this.sortItem();
            this.state = 302;
            this.errorHandler.sync(this);
            _la = this.tokenStream.LA(1);
            while (_la === 1) {
                {
                {
                this.state = 298;
                this.match(GenericSqlParser.T__0);
                this.state = 299;
                this.sortItem();
                }
                }
                this.state = 304;
                this.errorHandler.sync(this);
                _la = this.tokenStream.LA(1);
            }
            }
        }
        catch (re) {
            if (re instanceof antlr.RecognitionException) {
                localContext.exception = re;
                this.errorHandler.reportError(this, re);
                this.errorHandler.recover(this, re);
            } else {
                throw re;
            }
        }
        finally {
            this.exitRule();
        }
        return localContext;
    }
    /**
     * Parses a sort expression, an optional ASC or DESC and an optional NULLS FIRST or NULLS LAST,
     * in that order. The two choices are stored as tokens on the node, and a missing one leaves
     * its label unset, so the default direction is up to the consumer.
     */
    public sortItem(): SortItemContext {
        let localContext = new SortItemContext(this.context, this.state);
        this.enterRule(localContext, 44, GenericSqlParser.RULE_sortItem);
        let _la: number;
        try {
            this.enterOuterAlt(localContext, 1);
            {
            this.state = 305;
            this.expression();
            this.state = 307;
            this.errorHandler.sync(this);
            _la = this.tokenStream.LA(1);
            // 10 is ASC and 29 is DESC.
            if (_la === 10 || _la === 29) {
                {
                this.state = 306;
                // The token is stored before it is checked, because consuming it moves the stream
                // on. If the check fails, the label is overwritten with the token that recovery
                // returns.
                localContext._ordering = this.tokenStream.LT(1);
                _la = this.tokenStream.LA(1);
                if(!(_la === 10 || _la === 29)) {
                    localContext._ordering = this.errorHandler.recoverInline(this);
                }
                else {
                    this.errorHandler.reportMatch(this);
                    this.consume();
                }
                }
            }

            this.state = 311;
            this.errorHandler.sync(this);
            _la = this.tokenStream.LA(1);
            // 64 is NULLS. Once it is seen, FIRST or LAST is required.
            if (_la === 64) {
                {
                this.state = 309;
                this.match(GenericSqlParser.KW_NULLS);
                this.state = 310;
                localContext._nullOrdering = this.tokenStream.LT(1);
                _la = this.tokenStream.LA(1);
                // 39 is FIRST and 57 is LAST. Unlike the ASC and DESC test above, this one has not
                // been made before, so NULLS followed by another word really does reach the
                // recovery branch.
                if(!(_la === 39 || _la === 57)) {
                    localContext._nullOrdering = this.errorHandler.recoverInline(this);
                }
                else {
                    this.errorHandler.reportMatch(this);
                    this.consume();
                }
                }
            }

            }
        }
        catch (re) {
            if (re instanceof antlr.RecognitionException) {
                localContext.exception = re;
                this.errorHandler.reportError(this, re);
                this.errorHandler.recover(this, re);
            } else {
                throw re;
            }
        }
        finally {
            this.exitRule();
        }
        return localContext;
    }
    /**
     * Parses LIMIT with an optional OFFSET after it. The reverse order and the short form LIMIT a,
     * b are not accepted.
     */
    public limitClause(): LimitClauseContext {
        let localContext = new LimitClauseContext(this.context, this.state);
        this.enterRule(localContext, 46, GenericSqlParser.RULE_limitClause);
        let _la: number;
        try {
            this.enterOuterAlt(localContext, 1);
            {
            this.state = 313;
            this.match(GenericSqlParser.KW_LIMIT);
            this.state = 314;
            // The limit is a full expression, so the grammar also accepts LIMIT 5 + 5 or a column.
            // Limiting it to constants is left to the consumer.
            localContext._limit = this.expression();
            this.state = 317;
            this.errorHandler.sync(this);
            _la = this.tokenStream.LA(1);
            // 66 is OFFSET, which can only follow the limit here and cannot stand alone.
            if (_la === 66) {
                {
                this.state = 315;
                this.match(GenericSqlParser.KW_OFFSET);
                this.state = 316;
                localContext._offset = this.expression();
                }
            }

            }
        }
        catch (re) {
            if (re instanceof antlr.RecognitionException) {
                localContext.exception = re;
                this.errorHandler.reportError(this, re);
                this.errorHandler.recover(this, re);
            } else {
                throw re;
            }
        }
        finally {
            this.exitRule();
        }
        return localContext;
    }
    /**
     * Parses INSERT INTO table, an optional column list and a query that supplies the rows. The
     * source is always a queryStatement.
     */
    public insertStatement(): InsertStatementContext {
        let localContext = new InsertStatementContext(this.context, this.state);
        this.enterRule(localContext, 48, GenericSqlParser.RULE_insertStatement);
        try {
            this.enterOuterAlt(localContext, 1);
            {
            this.state = 319;
            this.match(GenericSqlParser.KW_INSERT);
            this.state = 320;
            this.match(GenericSqlParser.KW_INTO);
            this.state = 321;
            this.tableName();
            this.state = 323;
            this.errorHandler.sync(this);
            // An opening parenthesis may start the column list or a query in parentheses. INSERT
            // INTO t (a, b) SELECT x, y FROM u takes the list, while INSERT INTO t (SELECT a FROM
            // u) skips it, so the predictor has to look past the '('.
            switch (this.interpreter.adaptivePredict(this.tokenStream, 36, this.context) ) {
            case 1:
                {
                this.state = 322;
                this.columnList();
                }
                break;
            }
            this.state = 325;
            this.queryStatement();
            }
        }
        catch (re) {
            if (re instanceof antlr.RecognitionException) {
                localContext.exception = re;
                this.errorHandler.reportError(this, re);
                this.errorHandler.recover(this, re);
            } else {
                throw re;
            }
        }
        finally {
            this.exitRule();
        }
        return localContext;
    }
    /**
     * Parses one or more plain column names in parentheses. An empty pair of parentheses is an
     * error because the first columnRef is required.
     */
    public columnList(): ColumnListContext {
        let localContext = new ColumnListContext(this.context, this.state);
        this.enterRule(localContext, 50, GenericSqlParser.RULE_columnList);
        let _la: number;
        try {
            this.enterOuterAlt(localContext, 1);
            {
            this.state = 327;
            this.match(GenericSqlParser.T__1);
            this.state = 328;
            this.columnRef();
            this.state = 333;
            this.errorHandler.sync(this);
            _la = this.tokenStream.LA(1);
            // Duplicate names are accepted; the rule only checks the shape of the list.
            while (_la === 1) {
                {
                {
                this.state = 329;
                this.match(GenericSqlParser.T__0);
                this.state = 330;
                this.columnRef();
                }
                }
                this.state = 335;
                this.errorHandler.sync(this);
                _la = this.tokenStream.LA(1);
            }
            this.state = 336;
            this.match(GenericSqlParser.T__2);
            }
        }
        catch (re) {
            if (re instanceof antlr.RecognitionException) {
                localContext.exception = re;
                this.errorHandler.reportError(this, re);
                this.errorHandler.recover(this, re);
            } else {
                throw re;
            }
        }
        finally {
            this.exitRule();
        }
        return localContext;
    }
    /**
     * Parses UPDATE table SET, one or more assignments and an optional WHERE. The table takes
     * neither an alias nor a FROM clause.
     */
    public updateStatement(): UpdateStatementContext {
        let localContext = new UpdateStatementContext(this.context, this.state);
        this.enterRule(localContext, 52, GenericSqlParser.RULE_updateStatement);
        let _la: number;
        try {
            this.enterOuterAlt(localContext, 1);
            {
            this.state = 338;
            this.match(GenericSqlParser.KW_UPDATE);
            this.state = 339;
            this.tableName();
            this.state = 340;
            this.match(GenericSqlParser.KW_SET);
            this.state = 341;
            this.updateAssignment();
            this.state = 346;
            this.errorHandler.sync(this);
            _la = this.tokenStream.LA(1);
            while (_la === 1) {
                {
                {
                this.state = 342;
                this.match(GenericSqlParser.T__0);
                this.state = 343;
                this.updateAssignment();
                }
                }
                this.state = 348;
                this.errorHandler.sync(this);
                _la = this.tokenStream.LA(1);
            }
            this.state = 350;
            this.errorHandler.sync(this);
            _la = this.tokenStream.LA(1);
            // 93 is WHERE. Without it the statement is still valid, so code that wants to warn
            // about an unfiltered update can test whereClause() for null.
            if (_la === 93) {
                {
                this.state = 349;
                this.whereClause();
                }
            }

            }
        }
        catch (re) {
            if (re instanceof antlr.RecognitionException) {
                localContext.exception = re;
                this.errorHandler.reportError(this, re);
                this.errorHandler.recover(this, re);
            } else {
                throw re;
            }
        }
        finally {
            this.exitRule();
        }
        return localContext;
    }
    /**
     * Parses column = expression. The target is a single identifier, so a qualified target such as
     * t.a is not accepted.
     */
    public updateAssignment(): UpdateAssignmentContext {
        let localContext = new UpdateAssignmentContext(this.context, this.state);
        this.enterRule(localContext, 54, GenericSqlParser.RULE_updateAssignment);
        try {
            this.enterOuterAlt(localContext, 1);
            {
            this.state = 352;
            this.columnRef();
            this.state = 353;
            // This '=' is the assignment and is consumed before the expression starts. In SET a =
            // b = c the second '=' is therefore a comparison inside the expression.
            this.match(GenericSqlParser.EQ);
            this.state = 354;
            this.expression();
            }
        }
        catch (re) {
            if (re instanceof antlr.RecognitionException) {
                localContext.exception = re;
                this.errorHandler.reportError(this, re);
                this.errorHandler.recover(this, re);
            } else {
                throw re;
            }
        }
        finally {
            this.exitRule();
        }
        return localContext;
    }
    /**
     * Parses DELETE FROM table with an optional WHERE. FROM is required, and no alias is accepted
     * after the table.
     */
    public deleteStatement(): DeleteStatementContext {
        let localContext = new DeleteStatementContext(this.context, this.state);
        this.enterRule(localContext, 56, GenericSqlParser.RULE_deleteStatement);
        let _la: number;
        try {
            this.enterOuterAlt(localContext, 1);
            {
            this.state = 356;
            this.match(GenericSqlParser.KW_DELETE);
            this.state = 357;
            this.match(GenericSqlParser.KW_FROM);
            this.state = 358;
            this.tableName();
            this.state = 360;
            this.errorHandler.sync(this);
            _la = this.tokenStream.LA(1);
            if (_la === 93) {
                {
                this.state = 359;
                this.whereClause();
                }
            }

            }
        }
        catch (re) {
            if (re instanceof antlr.RecognitionException) {
                localContext.exception = re;
                this.errorHandler.reportError(this, re);
                this.errorHandler.recover(this, re);
            } else {
                throw re;
            }
        }
        finally {
            this.exitRule();
        }
        return localContext;
    }
    /**
     * Parses CREATE TABLE with an optional IF NOT EXISTS, the new name, at least one table element
     * in parentheses and an optional WITH property list.
     */
    public createTableStatement(): CreateTableStatementContext {
        let localContext = new CreateTableStatementContext(this.context, this.state);
        this.enterRule(localContext, 58, GenericSqlParser.RULE_createTableStatement);
        let _la: number;
        try {
            this.enterOuterAlt(localContext, 1);
            {
            this.state = 362;
            this.match(GenericSqlParser.KW_CREATE);
            this.state = 363;
            this.match(GenericSqlParser.KW_TABLE);
            this.state = 367;
            this.errorHandler.sync(this);
            // IF is non-reserved, so CREATE TABLE IF (a INT) creates a table named IF. The
            // predictor looks at the token after IF to tell this from IF NOT EXISTS.
            switch (this.interpreter.adaptivePredict(this.tokenStream, 41, this.context) ) {
            case 1:
                {
                this.state = 364;
                this.match(GenericSqlParser.KW_IF);
                this.state = 365;
                this.match(GenericSqlParser.KW_NOT);
                this.state = 366;
                this.match(GenericSqlParser.KW_EXISTS);
                }
                break;
            }
            this.state = 369;
            // Uses tableNameCreate and not tableName, so that listeners can tell a name being
            // defined from a name being referred to. Both have the same syntax.
            this.tableNameCreate();
            this.state = 370;
            this.match(GenericSqlParser.T__1);
            this.state = 371;
            this.tableElement();
            this.state = 376;
            this.errorHandler.sync(this);
            _la = this.tokenStream.LA(1);
            while (_la === 1) {
                {
                {
                this.state = 372;
                this.match(GenericSqlParser.T__0);
                this.state = 373;
                this.tableElement();
                }
                }
                this.state = 378;
                this.errorHandler.sync(this);
                _la = this.tokenStream.LA(1);
            }
            this.state = 379;
            this.match(GenericSqlParser.T__2);
            this.state = 382;
            this.errorHandler.sync(this);
            // A statement needs no semicolon, so a WITH after the closing parenthesis could also
            // open the next statement. WITH followed by '(' is the property list; WITH followed by
            // a name is left for the next turn in program.
            switch (this.interpreter.adaptivePredict(this.tokenStream, 43, this.context) ) {
            case 1:
                {
                this.state = 380;
                this.match(GenericSqlParser.KW_WITH);
                this.state = 381;
                this.properties();
                }
                break;
            }
            }
        }
        catch (re) {
            if (re instanceof antlr.RecognitionException) {
                localContext.exception = re;
                this.errorHandler.reportError(this, re);
                this.errorHandler.recover(this, re);
            } else {
                throw re;
            }
        }
        finally {
            this.exitRule();
        }
        return localContext;
    }
    /**
     * Parses one entry in the parentheses of CREATE TABLE, either a column or a table constraint.
     * The two kinds may be mixed in any order.
     */
    public tableElement(): TableElementContext {
        let localContext = new TableElementContext(this.context, this.state);
        this.enterRule(localContext, 60, GenericSqlParser.RULE_tableElement);
        try {
            this.state = 386;
            this.errorHandler.sync(this);
            // UNIQUE is non-reserved and may be a column name, so one token is not enough: UNIQUE
            // INT is a column named UNIQUE and UNIQUE (a) is a constraint.
            switch (this.interpreter.adaptivePredict(this.tokenStream, 44, this.context) ) {
            case 1:
                this.enterOuterAlt(localContext, 1);
                {
                this.state = 384;
                this.columnDefinition();
                }
                break;
            case 2:
                this.enterOuterAlt(localContext, 2);
                {
                this.state = 385;
                this.tableConstraint();
                }
                break;
            }
        }
        catch (re) {
            if (re instanceof antlr.RecognitionException) {
                localContext.exception = re;
                this.errorHandler.reportError(this, re);
                this.errorHandler.recover(this, re);
            } else {
                throw re;
            }
        }
        finally {
            this.exitRule();
        }
        return localContext;
    }
    /**
     * Parses a column name, a type and then NOT NULL, DEFAULT and PRIMARY KEY, each optional and
     * in exactly this order. a INT DEFAULT 0 NOT NULL is rejected, because the NOT NULL test has
     * passed by the time DEFAULT is read. ALTER TABLE ADD COLUMN uses the same rule.
     */
    public columnDefinition(): ColumnDefinitionContext {
        let localContext = new ColumnDefinitionContext(this.context, this.state);
        this.enterRule(localContext, 62, GenericSqlParser.RULE_columnDefinition);
        let _la: number;
        try {
            this.enterOuterAlt(localContext, 1);
            {
            this.state = 388;
            this.columnRef();
            this.state = 389;
            this.dataType();
            this.state = 392;
            this.errorHandler.sync(this);
            _la = this.tokenStream.LA(1);
            // 61 is NOT, and NULL must come after it. A bare NULL to mark a nullable column is not
            // accepted.
            if (_la === 61) {
                {
                this.state = 390;
                this.match(GenericSqlParser.KW_NOT);
                this.state = 391;
                this.match(GenericSqlParser.KW_NULL);
                }
            }

            this.state = 396;
            this.errorHandler.sync(this);
            _la = this.tokenStream.LA(1);
            // 27 is DEFAULT. The value is a full expression and ends at the first token that
            // cannot continue it, such as PRIMARY, a comma or the closing parenthesis.
            if (_la === 27) {
                {
                this.state = 394;
                this.match(GenericSqlParser.KW_DEFAULT);
                this.state = 395;
                this.expression();
                }
            }

            this.state = 400;
            this.errorHandler.sync(this);
            _la = this.tokenStream.LA(1);
            // 71 is PRIMARY. This is the single-column form; a key over several columns is written
            // as a table constraint.
            if (_la === 71) {
                {
                this.state = 398;
                this.match(GenericSqlParser.KW_PRIMARY);
                this.state = 399;
                this.match(GenericSqlParser.KW_KEY);
                }
            }

            }
        }
        catch (re) {
            if (re instanceof antlr.RecognitionException) {
                localContext.exception = re;
                this.errorHandler.reportError(this, re);
                this.errorHandler.recover(this, re);
            } else {
                throw re;
            }
        }
        finally {
            this.exitRule();
        }
        return localContext;
    }
    /**
     * Parses an optional CONSTRAINT name and then one of PRIMARY KEY, UNIQUE, CHECK or FOREIGN
     * KEY. All four forms share one node class, so consumers tell them apart by the keyword
     * accessors.
     */
    public tableConstraint(): TableConstraintContext {
        let localContext = new TableConstraintContext(this.context, this.state);
        this.enterRule(localContext, 64, GenericSqlParser.RULE_tableConstraint);
        let _la: number;
        try {
            this.enterOuterAlt(localContext, 1);
            {
            this.state = 404;
            this.errorHandler.sync(this);
            _la = this.tokenStream.LA(1);
            // 22 is CONSTRAINT. When it is written, a name has to follow.
            if (_la === 22) {
                {
                this.state = 402;
                this.match(GenericSqlParser.KW_CONSTRAINT);
                this.state = 403;
                this.identifier();
                }
            }

            this.state = 461;
            this.errorHandler.sync(this);
            // After the optional name, the first word fixes the form, so one token is enough here
            // even though tableElement needed more.
            switch (this.tokenStream.LA(1)) {
            case GenericSqlParser.KW_PRIMARY:
                {
                this.state = 406;
                this.match(GenericSqlParser.KW_PRIMARY);
                this.state = 407;
                this.match(GenericSqlParser.KW_KEY);
                this.state = 408;
                this.match(GenericSqlParser.T__1);
                this.state = 409;
                this.columnRef();
                this.state = 414;
                this.errorHandler.sync(this);
                _la = this.tokenStream.LA(1);
                while (_la === 1) {
                    {
                    {
                    this.state = 410;
                    this.match(GenericSqlParser.T__0);
                    this.state = 411;
                    this.columnRef();
                    }
                    }
                    this.state = 416;
                    this.errorHandler.sync(this);
                    _la = this.tokenStream.LA(1);
                }
                this.state = 417;
                this.match(GenericSqlParser.T__2);
                }
                break;
            case GenericSqlParser.KW_UNIQUE:
                {
                this.state = 419;
                this.match(GenericSqlParser.KW_UNIQUE);
                this.state = 420;
                this.match(GenericSqlParser.T__1);
                this.state = 421;
                this.columnRef();
                this.state = 426;
                this.errorHandler.sync(this);
                _la = this.tokenStream.LA(1);
                while (_la === 1) {
                    {
                    {
                    this.state = 422;
                    this.match(GenericSqlParser.T__0);
                    this.state = 423;
                    this.columnRef();
                    }
                    }
                    this.state = 428;
                    this.errorHandler.sync(this);
                    _la = this.tokenStream.LA(1);
                }
                this.state = 429;
                this.match(GenericSqlParser.T__2);
                }
                break;
            case GenericSqlParser.KW_CHECK:
                {
                this.state = 431;
                this.match(GenericSqlParser.KW_CHECK);
                this.state = 432;
                this.match(GenericSqlParser.T__1);
                this.state = 433;
                // The check condition is an unrestricted expression as far as the grammar goes,
                // subqueries included.
                this.expression();
                this.state = 434;
                this.match(GenericSqlParser.T__2);
                }
                break;
            case GenericSqlParser.KW_FOREIGN:
                {
                this.state = 436;
                this.match(GenericSqlParser.KW_FOREIGN);
                this.state = 437;
                this.match(GenericSqlParser.KW_KEY);
                this.state = 438;
                this.match(GenericSqlParser.T__1);
                this.state = 439;
                this.columnRef();
                this.state = 444;
                this.errorHandler.sync(this);
                _la = this.tokenStream.LA(1);
                // Collects the columns of this table that make up the foreign key. They go into
                // the same child list as the referenced columns read below.
                while (_la === 1) {
                    {
                    {
                    this.state = 440;
                    this.match(GenericSqlParser.T__0);
                    this.state = 441;
                    this.columnRef();
                    }
                    }
                    this.state = 446;
                    this.errorHandler.sync(this);
                    _la = this.tokenStream.LA(1);
                }
                this.state = 447;
                this.match(GenericSqlParser.T__2);
                this.state = 448;
                this.match(GenericSqlParser.KW_REFERENCES);
                this.state = 449;
                // The referenced table is named with tableName because it must already exist,
                // unlike the table being created.
                this.tableName();
                this.state = 450;
                this.match(GenericSqlParser.T__1);
                this.state = 451;
                this.columnRef();
                this.state = 456;
                this.errorHandler.sync(this);
                _la = this.tokenStream.LA(1);
                // The referenced columns are required. Their number is not compared with the
                // number of key columns, so FOREIGN KEY (a, b) REFERENCES t (x) passes the parser.
                while (_la === 1) {
                    {
                    {
                    this.state = 452;
                    this.match(GenericSqlParser.T__0);
                    this.state = 453;
                    this.columnRef();
                    }
                    }
                    this.state = 458;
                    this.errorHandler.sync(this);
                    _la = this.tokenStream.LA(1);
                }
                this.state = 459;
                this.match(GenericSqlParser.T__2);
                }
                break;
            default:
                throw new antlr.NoViableAltException(this);
            }
            }
        }
        catch (re) {
            if (re instanceof antlr.RecognitionException) {
                localContext.exception = re;
                this.errorHandler.reportError(this, re);
                this.errorHandler.recover(this, re);
            } else {
                throw re;
            }
        }
        finally {
            this.exitRule();
        }
        return localContext;
    }
    /**
     * Parses ALTER TABLE with an optional IF EXISTS, the table and exactly one action. A
     * comma-separated list of actions is not accepted. The five actions have no labelled classes,
     * so the node has to be told apart by its tokens.
     */
    public alterTableStatement(): AlterTableStatementContext {
        let localContext = new AlterTableStatementContext(this.context, this.state);
        this.enterRule(localContext, 66, GenericSqlParser.RULE_alterTableStatement);
        try {
            this.enterOuterAlt(localContext, 1);
            {
            this.state = 463;
            this.match(GenericSqlParser.KW_ALTER);
            this.state = 464;
            this.match(GenericSqlParser.KW_TABLE);
            this.state = 467;
            this.errorHandler.sync(this);
            // Alternative 1 reads IF EXISTS. IF can also be the table's own name, as in ALTER
            // TABLE IF RENAME TO t, so the predictor checks the following token.
            switch (this.interpreter.adaptivePredict(this.tokenStream, 54, this.context) ) {
            case 1:
                {
                this.state = 465;
                this.match(GenericSqlParser.KW_IF);
                this.state = 466;
                this.match(GenericSqlParser.KW_EXISTS);
                }
                break;
            }
            this.state = 469;
            this.tableName();
            this.state = 501;
            this.errorHandler.sync(this);
            // The actions are 1 add column, 2 drop column, 3 rename table, 4 set default and 5
            // drop default. Actions 4 and 5 both start with ALTER COLUMN name and differ only in
            // SET or DROP after the name, which is why a switch on the first token would not do.
            switch (this.interpreter.adaptivePredict(this.tokenStream, 57, this.context) ) {
            case 1:
                {
                this.state = 470;
                this.match(GenericSqlParser.KW_ADD);
                this.state = 471;
                this.match(GenericSqlParser.KW_COLUMN);
                this.state = 475;
                this.errorHandler.sync(this);
                // A column may itself be called IF, so IF NOT EXISTS is only taken when the next
                // tokens match it.
                switch (this.interpreter.adaptivePredict(this.tokenStream, 55, this.context) ) {
                case 1:
                    {
                    this.state = 472;
                    this.match(GenericSqlParser.KW_IF);
                    this.state = 473;
                    this.match(GenericSqlParser.KW_NOT);
                    this.state = 474;
                    this.match(GenericSqlParser.KW_EXISTS);
                    }
                    break;
                }
                this.state = 477;
                // The whole column definition is nested, so its default value and NOT NULL are
                // found on the ColumnDefinitionContext and not on the ALTER node.
                this.columnDefinition();
                }
                break;
            case 2:
                {
                this.state = 478;
                this.match(GenericSqlParser.KW_DROP);
                this.state = 479;
                this.match(GenericSqlParser.KW_COLUMN);
                this.state = 482;
                this.errorHandler.sync(this);
                // Dropping uses IF EXISTS without NOT. The same caution applies as for adding:
                // DROP COLUMN IF alone names a column called IF.
                switch (this.interpreter.adaptivePredict(this.tokenStream, 56, this.context) ) {
                case 1:
                    {
                    this.state = 480;
                    this.match(GenericSqlParser.KW_IF);
                    this.state = 481;
                    this.match(GenericSqlParser.KW_EXISTS);
                    }
                    break;
                }
                this.state = 484;
                this.columnRef();
                }
                break;
            case 3:
                {
                this.state = 485;
                this.match(GenericSqlParser.KW_RENAME);
                this.state = 486;
                this.match(GenericSqlParser.KW_TO);
                this.state = 487;
                // The new name counts as a definition, hence tableNameCreate. It may be qualified,
                // as far as the grammar is concerned.
                this.tableNameCreate();
                }
                break;
            case 4:
                {
                this.state = 488;
                this.match(GenericSqlParser.KW_ALTER);
                this.state = 489;
                this.match(GenericSqlParser.KW_COLUMN);
                this.state = 490;
                this.columnRef();
                this.state = 491;
                this.match(GenericSqlParser.KW_SET);
                this.state = 492;
                this.match(GenericSqlParser.KW_DEFAULT);
                this.state = 493;
                // The new default. Because it is a direct child, expression() on the ALTER node is
                // not null for this action alone.
                this.expression();
                }
                break;
            case 5:
                {
                this.state = 495;
                this.match(GenericSqlParser.KW_ALTER);
                this.state = 496;
                this.match(GenericSqlParser.KW_COLUMN);
                this.state = 497;
                this.columnRef();
                this.state = 498;
                // This DROP removes the default and keeps the column. KW_DROP is therefore set for
                // two different actions, and KW_DEFAULT tells them apart.
                this.match(GenericSqlParser.KW_DROP);
                this.state = 499;
                this.match(GenericSqlParser.KW_DEFAULT);
                }
                break;
            }
            }
        }
        catch (re) {
            if (re instanceof antlr.RecognitionException) {
                localContext.exception = re;
                this.errorHandler.reportError(this, re);
                this.errorHandler.recover(this, re);
            } else {
                throw re;
            }
        }
        finally {
            this.exitRule();
        }
        return localContext;
    }
    /**
     * Parses DROP TABLE with an optional IF EXISTS and one table name. Lists of tables and
     * trailing options are not accepted.
     */
    public dropTableStatement(): DropTableStatementContext {
        let localContext = new DropTableStatementContext(this.context, this.state);
        this.enterRule(localContext, 68, GenericSqlParser.RULE_dropTableStatement);
        try {
            this.enterOuterAlt(localContext, 1);
            {
            this.state = 503;
            this.match(GenericSqlParser.KW_DROP);
            this.state = 504;
            this.match(GenericSqlParser.KW_TABLE);
            this.state = 507;
            this.errorHandler.sync(this);
            // The predictor separates DROP TABLE IF EXISTS t from DROP TABLE IF, where IF is the
            // table.
            switch (this.interpreter.adaptivePredict(this.tokenStream, 58, this.context) ) {
            case 1:
                {
                this.state = 505;
                this.match(GenericSqlParser.KW_IF);
                this.state = 506;
                this.match(GenericSqlParser.KW_EXISTS);
                }
                break;
            }
            this.state = 509;
            this.tableName();
            }
        }
        catch (re) {
            if (re instanceof antlr.RecognitionException) {
                localContext.exception = re;
                this.errorHandler.reportError(this, re);
                this.errorHandler.recover(this, re);
            } else {
                throw re;
            }
        }
        finally {
            this.exitRule();
        }
        return localContext;
    }
    /**
     * The general entry point for expressions, with a single booleanExpression child. The extra
     * level gives listeners one event per complete expression, whereas the recursive rule below it
     * fires for each operator as well.
     */
    public expression(): ExpressionContext {
        let localContext = new ExpressionContext(this.context, this.state);
        this.enterRule(localContext, 70, GenericSqlParser.RULE_expression);
        try {
            this.enterOuterAlt(localContext, 1);
            {
            this.state = 511;
            // Starts at precedence 0, so AND and OR are both allowed at the top level.
            this.booleanExpression(0);
            }
        }
        catch (re) {
            if (re instanceof antlr.RecognitionException) {
                localContext.exception = re;
                this.errorHandler.reportError(this, re);
                this.errorHandler.recover(this, re);
            } else {
                throw re;
            }
        }
        finally {
            this.exitRule();
        }
        return localContext;
    }

    public booleanExpression(): BooleanExpressionContext;
    public booleanExpression(_p: number): BooleanExpressionContext;
    /**
     * Parses NOT, AND and OR over predicates. Levels are NOT above AND above OR: an operator is
     * taken only if its level is at least the _p of the call. For a OR b AND c, the right side of
     * OR is parsed with 2, where AND at level 2 is still allowed, so the tree is a OR (b AND c).
     */
    public booleanExpression(_p?: number): BooleanExpressionContext {
        // Callers that leave out the precedence get 0, which admits both binary operators.
        if (_p === undefined) {
            _p = 0;
        }

        // Kept for the whole method: each operator node built in the loop is created under this
        // parent, and unrollRecursionContexts needs it at the end.
        let parentContext = this.context;
        let parentState = this.state;
        let localContext = new BooleanExpressionContext(this.context, parentState);
        let previousContext = localContext;
        let _startState = 72;
        // Pushes _p, which the precpred checks below compare against until the method returns.
        this.enterRecursionRule(localContext, 72, GenericSqlParser.RULE_booleanExpression, _p);
        try {
            let alternative: number;
            this.enterOuterAlt(localContext, 1);
            {
            this.state = 517;
            this.errorHandler.sync(this);
            // Picks the operand by its first token: NOT opens a negation, and any other token that
            // can start a value opens a predicate. The list has to cover all tokens that can begin
            // a valueExpression.
            switch (this.tokenStream.LA(1)) {
            case GenericSqlParser.T__1:
            case GenericSqlParser.KW_ADD:
            case GenericSqlParser.KW_ALL:
            case GenericSqlParser.KW_ASC:
            case GenericSqlParser.KW_BIGINT:
            case GenericSqlParser.KW_BINARY:
            case GenericSqlParser.KW_BOOLEAN:
            case GenericSqlParser.KW_BY:
            case GenericSqlParser.KW_CASE:
            case GenericSqlParser.KW_CAST:
            case GenericSqlParser.KW_CHAR:
            case GenericSqlParser.KW_COALESCE:
            case GenericSqlParser.KW_COLUMN:
            case GenericSqlParser.KW_CROSS:
            case GenericSqlParser.KW_DATE:
            case GenericSqlParser.KW_DECIMAL:
            case GenericSqlParser.KW_DEFAULT:
            case GenericSqlParser.KW_DESC:
            case GenericSqlParser.KW_DOUBLE:
            case GenericSqlParser.KW_EXISTS:
            case GenericSqlParser.KW_FALSE:
            case GenericSqlParser.KW_FIRST:
            case GenericSqlParser.KW_FLOAT:
            case GenericSqlParser.KW_FULL:
            case GenericSqlParser.KW_IF:
            case GenericSqlParser.KW_INT:
            case GenericSqlParser.KW_INTEGER:
            case GenericSqlParser.KW_KEY:
            case GenericSqlParser.KW_LAST:
            case GenericSqlParser.KW_LEFT:
            case GenericSqlParser.KW_LIMIT:
            case GenericSqlParser.KW_NULL:
            case GenericSqlParser.KW_NULLIF:
            case GenericSqlParser.KW_NULLS:
            case GenericSqlParser.KW_NUMERIC:
            case GenericSqlParser.KW_OFFSET:
            case GenericSqlParser.KW_OUTER:
            case GenericSqlParser.KW_RIGHT:
            case GenericSqlParser.KW_SMALLINT:
            case GenericSqlParser.KW_TEXT:
            case GenericSqlParser.KW_TIME:
            case GenericSqlParser.KW_TIMESTAMP:
            case GenericSqlParser.KW_TINYINT:
            case GenericSqlParser.KW_TO:
            case GenericSqlParser.KW_TRUE:
            case GenericSqlParser.KW_UNIQUE:
            case GenericSqlParser.KW_VARCHAR:
            case GenericSqlParser.KW_VARBINARY:
            case GenericSqlParser.PLUS:
            case GenericSqlParser.MINUS:
            case GenericSqlParser.STRING:
            case GenericSqlParser.BINARY_LITERAL:
            case GenericSqlParser.INTEGER_VALUE:
            case GenericSqlParser.DECIMAL_VALUE:
            case GenericSqlParser.DOUBLE_VALUE:
            case GenericSqlParser.IDENTIFIER:
            case GenericSqlParser.DIGIT_IDENTIFIER:
            case GenericSqlParser.QUOTED_IDENTIFIER:
            case GenericSqlParser.BACKQUOTED_IDENTIFIER:
                {
                // A plain operand, possibly with a comparison, gets the PredicatedContext class.
                localContext = new PredicatedContext(localContext);
                this.context = localContext;
                previousContext = localContext;

                this.state = 514;
                this.predicatedExpression();
                }
                break;
            case GenericSqlParser.KW_NOT:
                {
                localContext = new NotExpressionContext(localContext);
                this.context = localContext;
                previousContext = localContext;
                this.state = 515;
                this.match(GenericSqlParser.KW_NOT);
                this.state = 516;
                // The operand of NOT is parsed with 3, above both AND at 2 and OR at 1. NOT a AND
                // b is therefore (NOT a) AND b. A comparison is still included, since it lies
                // inside predicatedExpression, so NOT a = b negates the whole comparison.
                this.booleanExpression(3);
                }
                break;
            default:
                throw new antlr.NoViableAltException(this);
            }
            // Closes the first operand at the token consumed last, because a wrapping operator
            // node may be created next.
            this.context!.stop = this.tokenStream.LT(-1);
            this.state = 527;
            this.errorHandler.sync(this);
            // 1 means that an AND or OR which this call may take follows; 2 means return to the
            // caller. An operator of too low a level also counts as 2 and is left for an outer
            // call.
            alternative = this.interpreter.adaptivePredict(this.tokenStream, 61, this.context);
            while (alternative !== 2 && alternative !== antlr.ATN.INVALID_ALT_NUMBER) {
                if (alternative === 1) {
                    if (this._parseListeners != null) {
                        // Reports the completed operand to listeners attached during parsing
                        // before it moves down one level.
                        this.triggerExitRuleEvent();
                    }
                    previousContext = localContext;
                    {
                    this.state = 525;
                    this.errorHandler.sync(this);
                    // A second decision picks the operator after the loop decision has said that
                    // there is one: 1 for AND, 2 for OR.
                    switch (this.interpreter.adaptivePredict(this.tokenStream, 60, this.context) ) {
                    case 1:
                        {
                        // The new node stands at the position of the old operand and receives it
                        // as left side, so a AND b AND c becomes (a AND b) AND c.
                        localContext = new AndExpressionContext(new BooleanExpressionContext(parentContext, parentState));
                        (localContext as AndExpressionContext)._left = previousContext;
                        this.pushNewRecursionContext(localContext, _startState, GenericSqlParser.RULE_booleanExpression);
                        this.state = 519;
                        // Fails with a predicate exception if AND is attempted in a call above
                        // level 2. The prediction has already taken this into account, so it acts
                        // as a safety net.
                        if (!(this.precpred(this.context, 2))) {
                            throw this.createFailedPredicateException("this.precpred(this.context, 2)");
                        }
                        this.state = 520;
                        this.match(GenericSqlParser.KW_AND);
                        this.state = 521;
                        // Parsing the right side one level higher, at 3, stops it at the next AND.
                        // That AND is then handled by this loop, which is what makes the operator
                        // group to the left.
                        (localContext as AndExpressionContext)._right = this.booleanExpression(3);
                        }
                        break;
                    case 2:
                        {
                        localContext = new OrExpressionContext(new BooleanExpressionContext(parentContext, parentState));
                        (localContext as OrExpressionContext)._left = previousContext;
                        this.pushNewRecursionContext(localContext, _startState, GenericSqlParser.RULE_booleanExpression);
                        this.state = 522;
                        // OR has level 1 and is refused inside the right side of an AND, parsed
                        // with 3, and inside the right side of another OR, parsed with 2.
                        if (!(this.precpred(this.context, 1))) {
                            throw this.createFailedPredicateException("this.precpred(this.context, 1)");
                        }
                        this.state = 523;
                        this.match(GenericSqlParser.KW_OR);
                        this.state = 524;
                        // With 2 the right side may contain AND but not OR, so a run of ORs also
                        // groups to the left.
                        (localContext as OrExpressionContext)._right = this.booleanExpression(2);
                        }
                        break;
                    }
                    }
                }
                this.state = 529;
                this.errorHandler.sync(this);
                alternative = this.interpreter.adaptivePredict(this.tokenStream, 61, this.context);
            }
            }
        }
        catch (re) {
            if (re instanceof antlr.RecognitionException) {
                localContext.exception = re;
                this.errorHandler.reportError(this, re);
                this.errorHandler.recover(this, re);
            } else {
                throw re;
            }
        }
        finally {
            // Attaches the finished outermost node to the parent and drops the precedence pushed
            // at the start. If the pop were missed, later expressions would be judged by this
            // call's level.
            this.unrollRecursionContexts(parentContext);
        }
        return localContext;
    }
    /**
     * Parses a value and at most one predicate after it. Without a predicate the node simply holds
     * the value, which is how a plain column or number passes through the boolean level.
     */
    public predicatedExpression(): PredicatedExpressionContext {
        let localContext = new PredicatedExpressionContext(this.context, this.state);
        this.enterRule(localContext, 74, GenericSqlParser.RULE_predicatedExpression);
        try {
            this.enterOuterAlt(localContext, 1);
            {
            this.state = 530;
            this.valueExpression(0);
            this.state = 532;
            this.errorHandler.sync(this);
            // Alternative 1 means that a comparison, IN, BETWEEN, LIKE or IS follows. When 2 is
            // predicted the value stands alone.
            switch (this.interpreter.adaptivePredict(this.tokenStream, 62, this.context) ) {
            case 1:
                {
                this.state = 531;
                this.predicate();
                }
                break;
            }
            }
        }
        catch (re) {
            if (re instanceof antlr.RecognitionException) {
                localContext.exception = re;
                this.errorHandler.reportError(this, re);
                this.errorHandler.recover(this, re);
            } else {
                throw re;
            }
        }
        finally {
            this.exitRule();
        }
        return localContext;
    }
    /**
     * Parses the part of a condition after its left operand. The left value is not in this node:
     * for a < 5 it is the valueExpression of the parent PredicatedExpressionContext, while the
     * operator and the 5 are here.
     */
    public predicate(): PredicateContext {
        let localContext = new PredicateContext(this.context, this.state);
        this.enterRule(localContext, 76, GenericSqlParser.RULE_predicate);
        let _la: number;
        try {
            this.state = 589;
            this.errorHandler.sync(this);
            // The alternatives are 1 comparison, 2 IN list, 3 IN subquery, 4 BETWEEN, 5 LIKE, 6 IS
            // NULL and 7 IS DISTINCT FROM. Four of them may start with NOT and two start with IS,
            // so the predictor has to look past these common words.
            switch (this.interpreter.adaptivePredict(this.tokenStream, 71, this.context) ) {
            case 1:
                localContext = new ComparisonPredicateContext(localContext);
                this.enterOuterAlt(localContext, 1);
                {
                this.state = 534;
                this.comparisonOperator();
                this.state = 535;
                // The right side is a valueExpression, which cannot contain AND, OR or a further
                // comparison outside parentheses. In a = 1 AND b = 2 it therefore ends before AND.
                (localContext as ComparisonPredicateContext)._right = this.valueExpression(0);
                }
                break;
            case 2:
                localContext = new InPredicateContext(localContext);
                this.enterOuterAlt(localContext, 2);
                {
                this.state = 538;
                this.errorHandler.sync(this);
                _la = this.tokenStream.LA(1);
                // 61 is NOT. In this and the following alternatives the negation is kept as a
                // token on the node and not as a NotExpressionContext, so consumers have to check
                // both forms.
                if (_la === 61) {
                    {
                    this.state = 537;
                    this.match(GenericSqlParser.KW_NOT);
                    }
                }

                this.state = 540;
                this.match(GenericSqlParser.KW_IN);
                this.state = 541;
                this.match(GenericSqlParser.T__1);
                this.state = 542;
                // The list needs at least one element, and the elements are full expressions. IN
                // () is an error.
                this.expression();
                this.state = 547;
                this.errorHandler.sync(this);
                _la = this.tokenStream.LA(1);
                while (_la === 1) {
                    {
                    {
                    this.state = 543;
                    this.match(GenericSqlParser.T__0);
                    this.state = 544;
                    this.expression();
                    }
                    }
                    this.state = 549;
                    this.errorHandler.sync(this);
                    _la = this.tokenStream.LA(1);
                }
                this.state = 550;
                this.match(GenericSqlParser.T__2);
                }
                break;
            case 3:
                localContext = new InSubqueryPredicateContext(localContext);
                this.enterOuterAlt(localContext, 3);
                {
                this.state = 553;
                this.errorHandler.sync(this);
                _la = this.tokenStream.LA(1);
                if (_la === 61) {
                    {
                    this.state = 552;
                    this.match(GenericSqlParser.KW_NOT);
                    }
                }

                this.state = 555;
                this.match(GenericSqlParser.KW_IN);
                this.state = 556;
                this.match(GenericSqlParser.T__1);
                this.state = 557;
                // SELECT cannot start an expression, so IN (SELECT a FROM t) can only be this
                // form. With doubled parentheses, IN ((SELECT a FROM t)), both forms match and the
                // lower alternative, the list with one subquery, is chosen.
                this.queryStatement();
                this.state = 558;
                this.match(GenericSqlParser.T__2);
                }
                break;
            case 4:
                localContext = new BetweenPredicateContext(localContext);
                this.enterOuterAlt(localContext, 4);
                {
                this.state = 561;
                this.errorHandler.sync(this);
                _la = this.tokenStream.LA(1);
                if (_la === 61) {
                    {
                    this.state = 560;
                    this.match(GenericSqlParser.KW_NOT);
                    }
                }

                this.state = 563;
                this.match(GenericSqlParser.KW_BETWEEN);
                this.state = 564;
                // The lower bound stops at AND because it is parsed on the value level. For x
                // BETWEEN 1 AND 5 AND y = 2 the bounds are 1 and 5, and the second AND goes back
                // to booleanExpression.
                (localContext as BetweenPredicateContext)._lower = this.valueExpression(0);
                this.state = 565;
                this.match(GenericSqlParser.KW_AND);
                this.state = 566;
                // The upper bound is on the value level too, so arithmetic such as 5 + 1 is
                // included but a following AND or OR is not.
                (localContext as BetweenPredicateContext)._upper = this.valueExpression(0);
                }
                break;
            case 5:
                localContext = new LikePredicateContext(localContext);
                this.enterOuterAlt(localContext, 5);
                {
                this.state = 569;
                this.errorHandler.sync(this);
                _la = this.tokenStream.LA(1);
                if (_la === 61) {
                    {
                    this.state = 568;
                    this.match(GenericSqlParser.KW_NOT);
                    }
                }

                this.state = 571;
                this.match(GenericSqlParser.KW_LIKE);
                this.state = 572;
                // The pattern may be any value, including a concatenation such as 'a' || b, and
                // not just a string literal.
                (localContext as LikePredicateContext)._pattern = this.valueExpression(0);
                this.state = 575;
                this.errorHandler.sync(this);
                switch (this.interpreter.adaptivePredict(this.tokenStream, 68, this.context) ) {
                case 1:
                    {
                    this.state = 573;
                    this.match(GenericSqlParser.KW_ESCAPE);
                    this.state = 574;
                    // The escape value is stored only when ESCAPE was written. Its length is not
                    // checked here, although it is usually a single character.
                    (localContext as LikePredicateContext)._escape = this.valueExpression(0);
                    }
                    break;
                }
                }
                break;
            case 6:
                localContext = new NullPredicateContext(localContext);
                this.enterOuterAlt(localContext, 6);
                {
                this.state = 577;
                // IS NULL and IS DISTINCT FROM are separate alternatives with separate node
                // classes, even though they share the words IS and an optional NOT.
                this.match(GenericSqlParser.KW_IS);
                this.state = 579;
                this.errorHandler.sync(this);
                _la = this.tokenStream.LA(1);
                if (_la === 61) {
                    {
                    this.state = 578;
                    this.match(GenericSqlParser.KW_NOT);
                    }
                }

                this.state = 581;
                this.match(GenericSqlParser.KW_NULL);
                }
                break;
            case 7:
                localContext = new DistinctFromPredicateContext(localContext);
                this.enterOuterAlt(localContext, 7);
                {
                this.state = 582;
                this.match(GenericSqlParser.KW_IS);
                this.state = 584;
                this.errorHandler.sync(this);
                _la = this.tokenStream.LA(1);
                if (_la === 61) {
                    {
                    this.state = 583;
                    this.match(GenericSqlParser.KW_NOT);
                    }
                }

                this.state = 586;
                this.match(GenericSqlParser.KW_DISTINCT);
                this.state = 587;
                this.match(GenericSqlParser.KW_FROM);
                this.state = 588;
                // Compares with the value after FROM. This FROM belongs to the predicate and does
                // not start a from clause; the predictor saw IS before it.
                (localContext as DistinctFromPredicateContext)._right = this.valueExpression(0);
                }
                break;
            }
        }
        catch (re) {
            if (re instanceof antlr.RecognitionException) {
                localContext.exception = re;
                this.errorHandler.reportError(this, re);
                this.errorHandler.recover(this, re);
            } else {
                throw re;
            }
        }
        finally {
            this.exitRule();
        }
        return localContext;
    }
    /**
     * Consumes one of the six comparison operators and puts it in a node of its own.
     */
    public comparisonOperator(): ComparisonOperatorContext {
        let localContext = new ComparisonOperatorContext(this.context, this.state);
        this.enterRule(localContext, 78, GenericSqlParser.RULE_comparisonOperator);
        let _la: number;
        try {
            this.enterOuterAlt(localContext, 1);
            {
            this.state = 591;
            _la = this.tokenStream.LA(1);
            // Types 95 to 100 minus 95 give shifts 0 to 5, and 63 is those six bits. LTE, for
            // example, is 98, shifts to bit 3, and 8 & 63 is not zero. The ~0x1F test keeps larger
            // differences and negative ones from wrapping into the range.
            if(!(((((_la - 95)) & ~0x1F) === 0 && ((1 << (_la - 95)) & 63) !== 0))) {
            this.errorHandler.recoverInline(this);
            }
            else {
                this.errorHandler.reportMatch(this);
                this.consume();
            }
            }
        }
        catch (re) {
            if (re instanceof antlr.RecognitionException) {
                localContext.exception = re;
                this.errorHandler.reportError(this, re);
                this.errorHandler.recover(this, re);
            } else {
                throw re;
            }
        }
        finally {
            this.exitRule();
        }
        return localContext;
    }

    public valueExpression(): ValueExpressionContext;
    public valueExpression(_p: number): ValueExpressionContext;
    /**
     * Parses arithmetic and concatenation. The levels are sign above *, / and %, which are above +
     * and -, which are above ||. For a + b * c the right side of + is parsed with 3, and since *
     * has level 3 it is taken there, giving a + (b * c). For a - b - c the second minus has level
     * 2 and is refused at 3, giving (a - b) - c.
     */
    public valueExpression(_p?: number): ValueExpressionContext {
        // Without an argument the call starts at 0, which allows all three binary levels.
        if (_p === undefined) {
            _p = 0;
        }

        let parentContext = this.context;
        let parentState = this.state;
        let localContext = new ValueExpressionContext(this.context, parentState);
        let previousContext = localContext;
        // Twice the rule number 40; the nodes moved under an operator get this state as their
        // invoking state.
        let _startState = 80;
        this.enterRecursionRule(localContext, 80, GenericSqlParser.RULE_valueExpression, _p);
        let _la: number;
        try {
            let alternative: number;
            this.enterOuterAlt(localContext, 1);
            {
            this.state = 597;
            this.errorHandler.sync(this);
            // A plus or minus sign opens the unary form. The remaining tokens in the list can
            // start a primaryExpression; NOT is missing on purpose of the levels, since it is
            // handled one rule higher in booleanExpression.
            switch (this.tokenStream.LA(1)) {
            case GenericSqlParser.T__1:
            case GenericSqlParser.KW_ADD:
            case GenericSqlParser.KW_ALL:
            case GenericSqlParser.KW_ASC:
            case GenericSqlParser.KW_BIGINT:
            case GenericSqlParser.KW_BINARY:
            case GenericSqlParser.KW_BOOLEAN:
            case GenericSqlParser.KW_BY:
            case GenericSqlParser.KW_CASE:
            case GenericSqlParser.KW_CAST:
            case GenericSqlParser.KW_CHAR:
            case GenericSqlParser.KW_COALESCE:
            case GenericSqlParser.KW_COLUMN:
            case GenericSqlParser.KW_CROSS:
            case GenericSqlParser.KW_DATE:
            case GenericSqlParser.KW_DECIMAL:
            case GenericSqlParser.KW_DEFAULT:
            case GenericSqlParser.KW_DESC:
            case GenericSqlParser.KW_DOUBLE:
            case GenericSqlParser.KW_EXISTS:
            case GenericSqlParser.KW_FALSE:
            case GenericSqlParser.KW_FIRST:
            case GenericSqlParser.KW_FLOAT:
            case GenericSqlParser.KW_FULL:
            case GenericSqlParser.KW_IF:
            case GenericSqlParser.KW_INT:
            case GenericSqlParser.KW_INTEGER:
            case GenericSqlParser.KW_KEY:
            case GenericSqlParser.KW_LAST:
            case GenericSqlParser.KW_LEFT:
            case GenericSqlParser.KW_LIMIT:
            case GenericSqlParser.KW_NULL:
            case GenericSqlParser.KW_NULLIF:
            case GenericSqlParser.KW_NULLS:
            case GenericSqlParser.KW_NUMERIC:
            case GenericSqlParser.KW_OFFSET:
            case GenericSqlParser.KW_OUTER:
            case GenericSqlParser.KW_RIGHT:
            case GenericSqlParser.KW_SMALLINT:
            case GenericSqlParser.KW_TEXT:
            case GenericSqlParser.KW_TIME:
            case GenericSqlParser.KW_TIMESTAMP:
            case GenericSqlParser.KW_TINYINT:
            case GenericSqlParser.KW_TO:
            case GenericSqlParser.KW_TRUE:
            case GenericSqlParser.KW_UNIQUE:
            case GenericSqlParser.KW_VARCHAR:
            case GenericSqlParser.KW_VARBINARY:
            case GenericSqlParser.STRING:
            case GenericSqlParser.BINARY_LITERAL:
            case GenericSqlParser.INTEGER_VALUE:
            case GenericSqlParser.DECIMAL_VALUE:
            case GenericSqlParser.DOUBLE_VALUE:
            case GenericSqlParser.IDENTIFIER:
            case GenericSqlParser.DIGIT_IDENTIFIER:
            case GenericSqlParser.QUOTED_IDENTIFIER:
            case GenericSqlParser.BACKQUOTED_IDENTIFIER:
                {
                // An operand without a sign gets a wrapper node around the primary expression.
                localContext = new ValueExpressionDefaultContext(localContext);
                this.context = localContext;
                previousContext = localContext;

                this.state = 594;
                this.primaryExpression();
                }
                break;
            case GenericSqlParser.PLUS:
            case GenericSqlParser.MINUS:
                {
                // The signed operand becomes a node of its own, so -1 is a unary minus over the
                // integer literal 1 and not a negative literal.
                localContext = new ArithmeticUnaryContext(localContext);
                this.context = localContext;
                previousContext = localContext;
                this.state = 595;
                (localContext as ArithmeticUnaryContext)._operator = this.tokenStream.LT(1);
                _la = this.tokenStream.LA(1);
                // 101 is PLUS and 102 is MINUS. The switch has already let only these two through.
                if(!(_la === 101 || _la === 102)) {
                    (localContext as ArithmeticUnaryContext)._operator = this.errorHandler.recoverInline(this);
                }
                else {
                    this.errorHandler.reportMatch(this);
                    this.consume();
                }
                this.state = 596;
                // With 4 no binary operator is allowed in the operand, as the highest binary level
                // is 3. -a * b is therefore (-a) * b. Another sign is still accepted, so - -a
                // nests.
                this.valueExpression(4);
                }
                break;
            default:
                throw new antlr.NoViableAltException(this);
            }
            // Marks the end of the first operand before the loop may wrap it.
            this.context!.stop = this.tokenStream.LT(-1);
            this.state = 610;
            this.errorHandler.sync(this);
            // Chooses between going on with an operator that the current level permits and
            // returning to the caller.
            alternative = this.interpreter.adaptivePredict(this.tokenStream, 74, this.context);
            while (alternative !== 2 && alternative !== antlr.ATN.INVALID_ALT_NUMBER) {
                if (alternative === 1) {
                    if (this._parseListeners != null) {
                        this.triggerExitRuleEvent();
                    }
                    previousContext = localContext;
                    {
                    this.state = 608;
                    this.errorHandler.sync(this);
                    // Picks the operator group: 1 for *, / and %, 2 for + and -, 3 for ||.
                    switch (this.interpreter.adaptivePredict(this.tokenStream, 73, this.context) ) {
                    case 1:
                        {
                        // Multiplicative and additive operators both use ArithmeticBinaryContext;
                        // the stored operator token shows which one it was.
                        localContext = new ArithmeticBinaryContext(new ValueExpressionContext(parentContext, parentState));
                        (localContext as ArithmeticBinaryContext)._left = previousContext;
                        this.pushNewRecursionContext(localContext, _startState, GenericSqlParser.RULE_valueExpression);
                        this.state = 599;
                        // Level 3. The check holds for calls made with 0 to 3 and fails for the
                        // operand of a sign or of another multiplication, which are parsed with 4.
                        if (!(this.precpred(this.context, 3))) {
                            throw this.createFailedPredicateException("this.precpred(this.context, 3)");
                        }
                        this.state = 600;
                        // Takes the operator token before consuming it, so the node can offer it
                        // directly without a search through its children.
                        (localContext as ArithmeticBinaryContext)._operator = this.tokenStream.LT(1);
                        _la = this.tokenStream.LA(1);
                        // 103 to 105, that is *, / and %, shift to bits 0 to 2, which make up the
                        // mask 7. For % the difference is 2, and 4 & 7 is not zero.
                        if(!(((((_la - 103)) & ~0x1F) === 0 && ((1 << (_la - 103)) & 7) !== 0))) {
                            (localContext as ArithmeticBinaryContext)._operator = this.errorHandler.recoverInline(this);
                        }
                        else {
                            this.errorHandler.reportMatch(this);
                            this.consume();
                        }
                        this.state = 601;
                        // With 4 the right side is a single operand, so a / b * c is read as (a /
                        // b) * c.
                        (localContext as ArithmeticBinaryContext)._right = this.valueExpression(4);
                        }
                        break;
                    case 2:
                        {
                        localContext = new ArithmeticBinaryContext(new ValueExpressionContext(parentContext, parentState));
                        (localContext as ArithmeticBinaryContext)._left = previousContext;
                        this.pushNewRecursionContext(localContext, _startState, GenericSqlParser.RULE_valueExpression);
                        this.state = 602;
                        // Level 2. It is refused in calls made with 3 or 4, which keeps + and -
                        // out of the operands of a multiplication and out of the right side of
                        // another + or -.
                        if (!(this.precpred(this.context, 2))) {
                            throw this.createFailedPredicateException("this.precpred(this.context, 2)");
                        }
                        this.state = 603;
                        (localContext as ArithmeticBinaryContext)._operator = this.tokenStream.LT(1);
                        _la = this.tokenStream.LA(1);
                        if(!(_la === 101 || _la === 102)) {
                            (localContext as ArithmeticBinaryContext)._operator = this.errorHandler.recoverInline(this);
                        }
                        else {
                            this.errorHandler.reportMatch(this);
                            this.consume();
                        }
                        this.state = 604;
                        // The right side may contain multiplications but no further + or -.
                        (localContext as ArithmeticBinaryContext)._right = this.valueExpression(3);
                        }
                        break;
                    case 3:
                        {
                        localContext = new ConcatenationContext(new ValueExpressionContext(parentContext, parentState));
                        (localContext as ConcatenationContext)._left = previousContext;
                        this.pushNewRecursionContext(localContext, _startState, GenericSqlParser.RULE_valueExpression);
                        this.state = 605;
                        // Level 1, the weakest. It is only accepted in calls made with 0 or 1.
                        if (!(this.precpred(this.context, 1))) {
                            throw this.createFailedPredicateException("this.precpred(this.context, 1)");
                        }
                        this.state = 606;
                        this.match(GenericSqlParser.CONCAT);
                        this.state = 607;
                        // With 2 the right side takes in arithmetic, so a || b + c is a || (b +
                        // c), while a second || is left to this loop and groups to the left.
                        (localContext as ConcatenationContext)._right = this.valueExpression(2);
                        }
                        break;
                    }
                    }
                }
                this.state = 612;
                this.errorHandler.sync(this);
                // Looks for a further operator after the node just built, which would then become
                // the left side of the next one.
                alternative = this.interpreter.adaptivePredict(this.tokenStream, 74, this.context);
            }
            }
        }
        catch (re) {
            if (re instanceof antlr.RecognitionException) {
                localContext.exception = re;
                this.errorHandler.reportError(this, re);
                this.errorHandler.recover(this, re);
            } else {
                throw re;
            }
        }
        finally {
            // Leaves the recursive rule: the precedence stack and the context go back to what the
            // caller had, whether or not an error occurred.
            this.unrollRecursionContexts(parentContext);
        }
        return localContext;
    }
    /**
     * Parses an operand without operators: literals, function calls, the CASE forms, CAST,
     * parentheses, EXISTS, scalar subqueries and column references. Each of the eleven
     * alternatives has its own node class.
     */
    public primaryExpression(): PrimaryExpressionContext {
        let localContext = new PrimaryExpressionContext(this.context, this.state);
        this.enterRule(localContext, 82, GenericSqlParser.RULE_primaryExpression);
        let _la: number;
        try {
            this.state = 693;
            this.errorHandler.sync(this);
            // When several alternatives fit the input, the lowest number wins, so their order
            // matters. TRUE is both a literal, alternative 1, and a non-reserved word that could
            // be a column, alternative 11, and is therefore read as a literal. A name followed by
            // '(' is a call, and the same name without it is a column.
            switch (this.interpreter.adaptivePredict(this.tokenStream, 83, this.context) ) {
            case 1:
                localContext = new LiteralExpressionContext(localContext);
                this.enterOuterAlt(localContext, 1);
                {
                this.state = 613;
                this.literal();
                }
                break;
            case 2:
                localContext = new FunctionCallContext(localContext);
                this.enterOuterAlt(localContext, 2);
                {
                this.state = 614;
                // The function name may be qualified, as in s.f(1). The parser does not know which
                // functions exist; any name before a parenthesis is accepted.
                this.qualifiedName();
                this.state = 615;
                this.match(GenericSqlParser.T__1);
                this.state = 627;
                this.errorHandler.sync(this);
                _la = this.tokenStream.LA(1);
                // Tests whether an argument list follows or the parentheses are empty, as in
                // now(). The four masks cover the tokens that can start an expression plus
                // DISTINCT, type 30, for the quantifier. The result is compared with zero and not
                // tested for being positive, because DOUBLE, type 31, shifts into the sign bit and
                // gives a negative number.
                if ((((_la) & ~0x1F) === 0 && ((1 << _la) & 4013421668) !== 0) || ((((_la - 37)) & ~0x1F) === 0 && ((1 << (_la - 37)) & 1069048399) !== 0) || ((((_la - 70)) & ~0x1F) === 0 && ((1 << (_la - 70)) & 2151019809) !== 0) || ((((_la - 102)) & ~0x1F) === 0 && ((1 << (_la - 102)) & 65409) !== 0)) {
                    {
                    this.state = 617;
                    this.errorHandler.sync(this);
                    // f(ALL a) has a quantifier, whereas in f(ALL) the word is a column reference
                    // and the single argument. The token after ALL decides.
                    switch (this.interpreter.adaptivePredict(this.tokenStream, 75, this.context) ) {
                    case 1:
                        {
                        this.state = 616;
                        this.setQuantifier();
                        }
                        break;
                    }
                    this.state = 619;
                    this.expression();
                    this.state = 624;
                    this.errorHandler.sync(this);
                    _la = this.tokenStream.LA(1);
                    // Additional arguments after commas. A quantifier is only accepted before the
                    // first one and applies to the call as a whole.
                    while (_la === 1) {
                        {
                        {
                        this.state = 620;
                        this.match(GenericSqlParser.T__0);
                        this.state = 621;
                        this.expression();
                        }
                        }
                        this.state = 626;
                        this.errorHandler.sync(this);
                        _la = this.tokenStream.LA(1);
                    }
                    }
                }

                this.state = 629;
                // Reached directly from the name when there are no arguments, so a missing ')' is
                // reported for both cases at this place.
                this.match(GenericSqlParser.T__2);
                }
                break;
            case 3:
                // The form CASE WHEN condition THEN result, without an operand after CASE. WHEN is
                // reserved and cannot start an expression, which separates this form from the next
                // one.
                localContext = new SearchedCaseExpressionContext(localContext);
                this.enterOuterAlt(localContext, 3);
                {
                this.state = 631;
                this.match(GenericSqlParser.KW_CASE);
                this.state = 633;
                this.errorHandler.sync(this);
                _la = this.tokenStream.LA(1);
                // The loop runs its body before testing, because at least one WHEN branch is
                // required. CASE END is a syntax error.
                do {
                    {
                    {
                    this.state = 632;
                    this.whenClause();
                    }
                    }
                    this.state = 635;
                    this.errorHandler.sync(this);
                    _la = this.tokenStream.LA(1);
                } while (_la === 92);
                this.state = 639;
                this.errorHandler.sync(this);
                _la = this.tokenStream.LA(1);
                // 33 is ELSE. When it is missing the node has no direct expression child; the
                // value of an unmatched CASE is not the parser's concern.
                if (_la === 33) {
                    {
                    this.state = 637;
                    this.match(GenericSqlParser.KW_ELSE);
                    this.state = 638;
                    this.expression();
                    }
                }

                this.state = 641;
                this.match(GenericSqlParser.KW_END);
                }
                break;
            case 4:
                // The form CASE operand WHEN value THEN result, where each value is to be compared
                // with the operand.
                localContext = new SimpleCaseExpressionContext(localContext);
                this.enterOuterAlt(localContext, 4);
                {
                this.state = 643;
                this.match(GenericSqlParser.KW_CASE);
                this.state = 644;
                // The operand is the first direct expression child; an ELSE value, if there is
                // one, is the second.
                this.expression();
                this.state = 646;
                this.errorHandler.sync(this);
                _la = this.tokenStream.LA(1);
                // Uses the same whenClause rule as the searched form, so the part labelled
                // _condition holds a value to compare here and not a truth value.
                do {
                    {
                    {
                    this.state = 645;
                    this.whenClause();
                    }
                    }
                    this.state = 648;
                    this.errorHandler.sync(this);
                    _la = this.tokenStream.LA(1);
                } while (_la === 92);
                this.state = 652;
                this.errorHandler.sync(this);
                _la = this.tokenStream.LA(1);
                if (_la === 33) {
                    {
                    this.state = 650;
                    this.match(GenericSqlParser.KW_ELSE);
                    this.state = 651;
                    this.expression();
                    }
                }

                this.state = 654;
                this.match(GenericSqlParser.KW_END);
                }
                break;
            case 5:
                localContext = new CastExpressionContext(localContext);
                this.enterOuterAlt(localContext, 5);
                {
                this.state = 656;
                this.match(GenericSqlParser.KW_CAST);
                this.state = 657;
                this.match(GenericSqlParser.T__1);
                this.state = 658;
                // The value ends at AS, which no expression contains at its outer level, so CAST(a
                // + b AS INT) converts the whole sum.
                this.expression();
                this.state = 659;
                this.match(GenericSqlParser.KW_AS);
                this.state = 660;
                // The target type follows the same rule as a column type, length and precision
                // included.
                this.dataType();
                this.state = 661;
                this.match(GenericSqlParser.T__2);
                }
                break;
            case 6:
                localContext = new CoalesceExpressionContext(localContext);
                this.enterOuterAlt(localContext, 6);
                {
                this.state = 663;
                this.match(GenericSqlParser.KW_COALESCE);
                this.state = 664;
                this.match(GenericSqlParser.T__1);
                this.state = 665;
                this.expression();
                this.state = 670;
                this.errorHandler.sync(this);
                _la = this.tokenStream.LA(1);
                while (_la === 1) {
                    {
                    {
                    this.state = 666;
                    this.match(GenericSqlParser.T__0);
                    this.state = 667;
                    this.expression();
                    }
                    }
                    this.state = 672;
                    this.errorHandler.sync(this);
                    _la = this.tokenStream.LA(1);
                }
                this.state = 673;
                this.match(GenericSqlParser.T__2);
                }
                break;
            case 7:
                localContext = new NullIfExpressionContext(localContext);
                this.enterOuterAlt(localContext, 7);
                {
                this.state = 675;
                this.match(GenericSqlParser.KW_NULLIF);
                this.state = 676;
                this.match(GenericSqlParser.T__1);
                this.state = 677;
                this.valueExpression(0);
                this.state = 678;
                this.match(GenericSqlParser.T__0);
                this.state = 679;
                this.valueExpression(0);
                this.state = 680;
                this.match(GenericSqlParser.T__2);
                }
                break;
            case 8:
                // Parentheses around any expression restart at the lowest precedence, which is how
                // (a OR b) AND c overrides the levels. The node is kept in the tree, so the
                // original grouping can be reproduced.
                localContext = new ParenthesizedExpressionContext(localContext);
                this.enterOuterAlt(localContext, 8);
                {
                this.state = 682;
                this.match(GenericSqlParser.T__1);
                this.state = 683;
                this.expression();
                this.state = 684;
                this.match(GenericSqlParser.T__2);
                }
                break;
            case 9:
                // EXISTS is reserved, so EXISTS ( cannot be taken for a function call and must
                // contain a query.
                localContext = new ExistsExpressionContext(localContext);
                this.enterOuterAlt(localContext, 9);
                {
                this.state = 686;
                this.match(GenericSqlParser.KW_EXISTS);
                this.state = 687;
                this.match(GenericSqlParser.T__1);
                this.state = 688;
                this.queryStatement();
                this.state = 689;
                this.match(GenericSqlParser.T__2);
                }
                break;
            case 10:
                // A query in parentheses used as a value. For ((SELECT 1)) the outer pair is read
                // as a parenthesized expression, alternative 8, because that also fits and has the
                // lower number; only the inner pair becomes the subquery.
                localContext = new SubqueryExpressionDefaultContext(localContext);
                this.enterOuterAlt(localContext, 10);
                {
                this.state = 691;
                this.subqueryExpression();
                }
                break;
            case 11:
                // What remains is a column reference, possibly qualified. The parser cannot tell
                // whether a.b means a table and a column or something else; that needs the schema.
                localContext = new ColumnReferenceContext(localContext);
                this.enterOuterAlt(localContext, 11);
                {
                this.state = 692;
                this.qualifiedName();
                }
                break;
            }
        }
        catch (re) {
            if (re instanceof antlr.RecognitionException) {
                localContext.exception = re;
                this.errorHandler.reportError(this, re);
                this.errorHandler.recover(this, re);
            } else {
                throw re;
            }
        }
        finally {
            this.exitRule();
        }
        return localContext;
    }
    /**
     * Parses WHEN expression THEN expression. The two parts get labels because both are
     * ExpressionContext children and would otherwise be known only by position.
     */
    public whenClause(): WhenClauseContext {
        let localContext = new WhenClauseContext(this.context, this.state);
        this.enterRule(localContext, 84, GenericSqlParser.RULE_whenClause);
        try {
            this.enterOuterAlt(localContext, 1);
            {
            this.state = 695;
            this.match(GenericSqlParser.KW_WHEN);
            this.state = 696;
            localContext._condition = this.expression();
            this.state = 697;
            this.match(GenericSqlParser.KW_THEN);
            this.state = 698;
            localContext._result = this.expression();
            }
        }
        catch (re) {
            if (re instanceof antlr.RecognitionException) {
                localContext.exception = re;
                this.errorHandler.reportError(this, re);
                this.errorHandler.recover(this, re);
            } else {
                throw re;
            }
        }
        finally {
            this.exitRule();
        }
        return localContext;
    }
    /**
     * Parses a query in parentheses as a rule of its own, which gives listeners one place to catch
     * scalar subqueries. Subqueries after IN, EXISTS and FROM do not pass through here; they call
     * queryStatement directly.
     */
    public subqueryExpression(): SubqueryExpressionContext {
        let localContext = new SubqueryExpressionContext(this.context, this.state);
        this.enterRule(localContext, 86, GenericSqlParser.RULE_subqueryExpression);
        try {
            this.enterOuterAlt(localContext, 1);
            {
            this.state = 700;
            this.match(GenericSqlParser.T__1);
            this.state = 701;
            this.queryStatement();
            this.state = 702;
            this.match(GenericSqlParser.T__2);
            }
        }
        catch (re) {
            if (re instanceof antlr.RecognitionException) {
                localContext.exception = re;
                this.errorHandler.reportError(this, re);
                this.errorHandler.recover(this, re);
            } else {
                throw re;
            }
        }
        finally {
            this.exitRule();
        }
        return localContext;
    }
    /**
     * Parses one of 18 type names, four of them with optional numbers in parentheses. Unknown type
     * names are a syntax error, since the list is fixed and no identifier is accepted.
     */
    public dataType(): DataTypeContext {
        let localContext = new DataTypeContext(this.context, this.state);
        this.enterRule(localContext, 88, GenericSqlParser.RULE_dataType);
        let _la: number;
        try {
            this.state = 750;
            this.errorHandler.sync(this);
            switch (this.tokenStream.LA(1)) {
            case GenericSqlParser.KW_BOOLEAN:
                this.enterOuterAlt(localContext, 1);
                {
                this.state = 704;
                this.match(GenericSqlParser.KW_BOOLEAN);
                }
                break;
            case GenericSqlParser.KW_TINYINT:
                this.enterOuterAlt(localContext, 2);
                {
                this.state = 705;
                this.match(GenericSqlParser.KW_TINYINT);
                }
                break;
            case GenericSqlParser.KW_SMALLINT:
                this.enterOuterAlt(localContext, 3);
                {
                this.state = 706;
                this.match(GenericSqlParser.KW_SMALLINT);
                }
                break;
            case GenericSqlParser.KW_INT:
                this.enterOuterAlt(localContext, 4);
                {
                this.state = 707;
                this.match(GenericSqlParser.KW_INT);
                }
                break;
            // INT and INTEGER stay separate alternatives and tokens, so a consumer that wants to
            // treat them alike has to do so itself.
            case GenericSqlParser.KW_INTEGER:
                this.enterOuterAlt(localContext, 5);
                {
                this.state = 708;
                this.match(GenericSqlParser.KW_INTEGER);
                }
                break;
            case GenericSqlParser.KW_BIGINT:
                this.enterOuterAlt(localContext, 6);
                {
                this.state = 709;
                this.match(GenericSqlParser.KW_BIGINT);
                }
                break;
            case GenericSqlParser.KW_FLOAT:
                this.enterOuterAlt(localContext, 7);
                {
                this.state = 710;
                this.match(GenericSqlParser.KW_FLOAT);
                }
                break;
            case GenericSqlParser.KW_DOUBLE:
                this.enterOuterAlt(localContext, 8);
                {
                this.state = 711;
                this.match(GenericSqlParser.KW_DOUBLE);
                }
                break;
            case GenericSqlParser.KW_DECIMAL:
                this.enterOuterAlt(localContext, 9);
                {
                this.state = 712;
                this.match(GenericSqlParser.KW_DECIMAL);
                this.state = 720;
                this.errorHandler.sync(this);
                // The parentheses are optional. A statement can end after a type without a
                // semicolon, and the next one may start with '(', as a query in parentheses does,
                // so the predictor checks what is inside before taking the '('.
                switch (this.interpreter.adaptivePredict(this.tokenStream, 85, this.context) ) {
                case 1:
                    {
                    this.state = 713;
                    this.match(GenericSqlParser.T__1);
                    this.state = 714;
                    // Precision and scale are stored as tokens and their text is not converted to
                    // numbers. DECIMAL(10, 2) gives a precision token 10 and a scale token 2, and
                    // no range is checked.
                    localContext._precision = this.match(GenericSqlParser.INTEGER_VALUE);
                    this.state = 717;
                    this.errorHandler.sync(this);
                    _la = this.tokenStream.LA(1);
                    // The scale is only read after a comma, so DECIMAL(10) leaves _scale unset.
                    if (_la === 1) {
                        {
                        this.state = 715;
                        this.match(GenericSqlParser.T__0);
                        this.state = 716;
                        localContext._scale = this.match(GenericSqlParser.INTEGER_VALUE);
                        }
                    }

                    this.state = 719;
                    this.match(GenericSqlParser.T__2);
                    }
                    break;
                }
                }
                break;
            // NUMERIC repeats the structure of DECIMAL and fills the same two labels, so code
            // reading precision and scale need not distinguish them.
            case GenericSqlParser.KW_NUMERIC:
                this.enterOuterAlt(localContext, 10);
                {
                this.state = 722;
                this.match(GenericSqlParser.KW_NUMERIC);
                this.state = 730;
                this.errorHandler.sync(this);
                switch (this.interpreter.adaptivePredict(this.tokenStream, 87, this.context) ) {
                case 1:
                    {
                    this.state = 723;
                    this.match(GenericSqlParser.T__1);
                    this.state = 724;
                    localContext._precision = this.match(GenericSqlParser.INTEGER_VALUE);
                    this.state = 727;
                    this.errorHandler.sync(this);
                    _la = this.tokenStream.LA(1);
                    if (_la === 1) {
                        {
                        this.state = 725;
                        this.match(GenericSqlParser.T__0);
                        this.state = 726;
                        localContext._scale = this.match(GenericSqlParser.INTEGER_VALUE);
                        }
                    }

                    this.state = 729;
                    this.match(GenericSqlParser.T__2);
                    }
                    break;
                }
                }
                break;
            case GenericSqlParser.KW_VARCHAR:
                this.enterOuterAlt(localContext, 11);
                {
                this.state = 732;
                this.match(GenericSqlParser.KW_VARCHAR);
                this.state = 736;
                this.errorHandler.sync(this);
                switch (this.interpreter.adaptivePredict(this.tokenStream, 88, this.context) ) {
                case 1:
                    {
                    this.state = 733;
                    this.match(GenericSqlParser.T__1);
                    this.state = 734;
                    // VARCHAR stores its number under _maxLength, while CHAR below uses _length.
                    // Code that wants the length of a character type has to look at both.
                    localContext._maxLength = this.match(GenericSqlParser.INTEGER_VALUE);
                    this.state = 735;
                    this.match(GenericSqlParser.T__2);
                    }
                    break;
                }
                }
                break;
            case GenericSqlParser.KW_CHAR:
                this.enterOuterAlt(localContext, 12);
                {
                this.state = 738;
                this.match(GenericSqlParser.KW_CHAR);
                this.state = 742;
                this.errorHandler.sync(this);
                switch (this.interpreter.adaptivePredict(this.tokenStream, 89, this.context) ) {
                case 1:
                    {
                    this.state = 739;
                    this.match(GenericSqlParser.T__1);
                    this.state = 740;
                    // CHAR takes one integer, as VARCHAR does, but puts it under a different
                    // label.
                    localContext._length = this.match(GenericSqlParser.INTEGER_VALUE);
                    this.state = 741;
                    this.match(GenericSqlParser.T__2);
                    }
                    break;
                }
                }
                break;
            case GenericSqlParser.KW_TEXT:
                this.enterOuterAlt(localContext, 13);
                {
                this.state = 744;
                this.match(GenericSqlParser.KW_TEXT);
                }
                break;
            case GenericSqlParser.KW_DATE:
                this.enterOuterAlt(localContext, 14);
                {
                this.state = 745;
                this.match(GenericSqlParser.KW_DATE);
                }
                break;
            case GenericSqlParser.KW_TIME:
                this.enterOuterAlt(localContext, 15);
                {
                this.state = 746;
                this.match(GenericSqlParser.KW_TIME);
                }
                break;
            case GenericSqlParser.KW_TIMESTAMP:
                this.enterOuterAlt(localContext, 16);
                {
                this.state = 747;
                this.match(GenericSqlParser.KW_TIMESTAMP);
                }
                break;
            // BINARY and VARBINARY take no length in this grammar; a number in parentheses after
            // them is not part of the type.
            case GenericSqlParser.KW_BINARY:
                this.enterOuterAlt(localContext, 17);
                {
                this.state = 748;
                this.match(GenericSqlParser.KW_BINARY);
                }
                break;
            case GenericSqlParser.KW_VARBINARY:
                this.enterOuterAlt(localContext, 18);
                {
                this.state = 749;
                this.match(GenericSqlParser.KW_VARBINARY);
                }
                break;
            default:
                throw new antlr.NoViableAltException(this);
            }
        }
        catch (re) {
            if (re instanceof antlr.RecognitionException) {
                localContext.exception = re;
                this.errorHandler.reportError(this, re);
                this.errorHandler.recover(this, re);
            } else {
                throw re;
            }
        }
        finally {
            this.exitRule();
        }
        return localContext;
    }
    /**
     * Parses the list in parentheses after WITH in CREATE TABLE, with at least one property.
     * Repeated keys are accepted and kept in source order.
     */
    public properties(): PropertiesContext {
        let localContext = new PropertiesContext(this.context, this.state);
        this.enterRule(localContext, 90, GenericSqlParser.RULE_properties);
        let _la: number;
        try {
            this.enterOuterAlt(localContext, 1);
            {
            this.state = 752;
            this.match(GenericSqlParser.T__1);
            this.state = 753;
            this.property();
            this.state = 758;
            this.errorHandler.sync(this);
            _la = this.tokenStream.LA(1);
            while (_la === 1) {
                {
                {
                this.state = 754;
                this.match(GenericSqlParser.T__0);
                this.state = 755;
                this.property();
                }
                }
                this.state = 760;
                this.errorHandler.sync(this);
                _la = this.tokenStream.LA(1);
            }
            this.state = 761;
            this.match(GenericSqlParser.T__2);
            }
        }
        catch (re) {
            if (re instanceof antlr.RecognitionException) {
                localContext.exception = re;
                this.errorHandler.reportError(this, re);
                this.errorHandler.recover(this, re);
            } else {
                throw re;
            }
        }
        finally {
            this.exitRule();
        }
        return localContext;
    }
    /**
     * Parses key = literal. The value must be a literal, so a negative number is rejected here:
     * its sign would need the expression rule.
     */
    public property(): PropertyContext {
        let localContext = new PropertyContext(this.context, this.state);
        this.enterRule(localContext, 92, GenericSqlParser.RULE_property);
        try {
            this.enterOuterAlt(localContext, 1);
            {
            this.state = 763;
            this.identifier();
            this.state = 764;
            this.match(GenericSqlParser.EQ);
            this.state = 765;
            this.literal();
            }
        }
        catch (re) {
            if (re instanceof antlr.RecognitionException) {
                localContext.exception = re;
                this.errorHandler.reportError(this, re);
                this.errorHandler.recover(this, re);
            } else {
                throw re;
            }
        }
        finally {
            this.exitRule();
        }
        return localContext;
    }
    /**
     * Parses one constant and gives it a class by kind, so consumers need not look at token types.
     * No sign is included, and the token text is left as written, quotes included.
     */
    public literal(): LiteralContext {
        let localContext = new LiteralContext(this.context, this.state);
        this.enterRule(localContext, 94, GenericSqlParser.RULE_literal);
        try {
            this.state = 775;
            this.errorHandler.sync(this);
            switch (this.tokenStream.LA(1)) {
            case GenericSqlParser.KW_NULL:
                localContext = new NullLiteralContext(localContext);
                this.enterOuterAlt(localContext, 1);
                {
                this.state = 767;
                this.match(GenericSqlParser.KW_NULL);
                }
                break;
            case GenericSqlParser.KW_TRUE:
                localContext = new BooleanLiteralContext(localContext);
                this.enterOuterAlt(localContext, 2);
                {
                this.state = 768;
                this.match(GenericSqlParser.KW_TRUE);
                }
                break;
            case GenericSqlParser.KW_FALSE:
                // TRUE and FALSE are two alternatives with the same node class; the accessor that
                // is not null shows which of the two was written.
                localContext = new BooleanLiteralContext(localContext);
                this.enterOuterAlt(localContext, 3);
                {
                this.state = 769;
                this.match(GenericSqlParser.KW_FALSE);
                }
                break;
            case GenericSqlParser.INTEGER_VALUE:
                localContext = new IntegerLiteralContext(localContext);
                this.enterOuterAlt(localContext, 4);
                {
                this.state = 770;
                this.match(GenericSqlParser.INTEGER_VALUE);
                }
                break;
            case GenericSqlParser.DECIMAL_VALUE:
                localContext = new DecimalLiteralContext(localContext);
                this.enterOuterAlt(localContext, 5);
                {
                this.state = 771;
                this.match(GenericSqlParser.DECIMAL_VALUE);
                }
                break;
            case GenericSqlParser.DOUBLE_VALUE:
                localContext = new DoubleLiteralContext(localContext);
                this.enterOuterAlt(localContext, 6);
                {
                this.state = 772;
                this.match(GenericSqlParser.DOUBLE_VALUE);
                }
                break;
            case GenericSqlParser.STRING:
                localContext = new StringLiteralContext(localContext);
                this.enterOuterAlt(localContext, 7);
                {
                this.state = 773;
                this.match(GenericSqlParser.STRING);
                }
                break;
            case GenericSqlParser.BINARY_LITERAL:
                localContext = new BinaryLiteralContext(localContext);
                this.enterOuterAlt(localContext, 8);
                {
                this.state = 774;
                this.match(GenericSqlParser.BINARY_LITERAL);
                }
                break;
            default:
                throw new antlr.NoViableAltException(this);
            }
        }
        catch (re) {
            if (re instanceof antlr.RecognitionException) {
                localContext.exception = re;
                this.errorHandler.reportError(this, re);
                this.errorHandler.recover(this, re);
            } else {
                throw re;
            }
        }
        finally {
            this.exitRule();
        }
        return localContext;
    }
    /**
     * Parses a single name part: a plain identifier, one starting with a digit, a quoted one, a
     * backquoted one or a non-reserved keyword. Quotes stay in the token text, so comparing names
     * needs unquoting first.
     */
    public identifier(): IdentifierContext {
        let localContext = new IdentifierContext(this.context, this.state);
        this.enterRule(localContext, 96, GenericSqlParser.RULE_identifier);
        try {
            this.state = 782;
            this.errorHandler.sync(this);
            switch (this.tokenStream.LA(1)) {
            case GenericSqlParser.IDENTIFIER:
                this.enterOuterAlt(localContext, 1);
                {
                this.state = 777;
                this.match(GenericSqlParser.IDENTIFIER);
                }
                break;
            case GenericSqlParser.DIGIT_IDENTIFIER:
                this.enterOuterAlt(localContext, 2);
                {
                this.state = 778;
                this.match(GenericSqlParser.DIGIT_IDENTIFIER);
                }
                break;
            case GenericSqlParser.QUOTED_IDENTIFIER:
                this.enterOuterAlt(localContext, 3);
                {
                this.state = 779;
                this.match(GenericSqlParser.QUOTED_IDENTIFIER);
                }
                break;
            case GenericSqlParser.BACKQUOTED_IDENTIFIER:
                this.enterOuterAlt(localContext, 4);
                {
                this.state = 780;
                this.match(GenericSqlParser.BACKQUOTED_IDENTIFIER);
                }
                break;
            // The 43 keywords here are the ones the masks in nonReserved accept. A word listed
            // here but not there would be let in by the switch and then refused by the nested
            // rule.
            case GenericSqlParser.KW_ADD:
            case GenericSqlParser.KW_ALL:
            case GenericSqlParser.KW_ASC:
            case GenericSqlParser.KW_BIGINT:
            case GenericSqlParser.KW_BINARY:
            case GenericSqlParser.KW_BOOLEAN:
            case GenericSqlParser.KW_BY:
            case GenericSqlParser.KW_CHAR:
            case GenericSqlParser.KW_COALESCE:
            case GenericSqlParser.KW_COLUMN:
            case GenericSqlParser.KW_CROSS:
            case GenericSqlParser.KW_DATE:
            case GenericSqlParser.KW_DECIMAL:
            case GenericSqlParser.KW_DEFAULT:
            case GenericSqlParser.KW_DESC:
            case GenericSqlParser.KW_DOUBLE:
            case GenericSqlParser.KW_FALSE:
            case GenericSqlParser.KW_FIRST:
            case GenericSqlParser.KW_FLOAT:
            case GenericSqlParser.KW_FULL:
            case GenericSqlParser.KW_IF:
            case GenericSqlParser.KW_INT:
            case GenericSqlParser.KW_INTEGER:
            case GenericSqlParser.KW_KEY:
            case GenericSqlParser.KW_LAST:
            case GenericSqlParser.KW_LEFT:
            case GenericSqlParser.KW_LIMIT:
            case GenericSqlParser.KW_NULLIF:
            case GenericSqlParser.KW_NULLS:
            case GenericSqlParser.KW_NUMERIC:
            case GenericSqlParser.KW_OFFSET:
            case GenericSqlParser.KW_OUTER:
            case GenericSqlParser.KW_RIGHT:
            case GenericSqlParser.KW_SMALLINT:
            case GenericSqlParser.KW_TEXT:
            case GenericSqlParser.KW_TIME:
            case GenericSqlParser.KW_TIMESTAMP:
            case GenericSqlParser.KW_TINYINT:
            case GenericSqlParser.KW_TO:
            case GenericSqlParser.KW_TRUE:
            case GenericSqlParser.KW_UNIQUE:
            case GenericSqlParser.KW_VARCHAR:
            case GenericSqlParser.KW_VARBINARY:
                this.enterOuterAlt(localContext, 5);
                {
                this.state = 781;
                this.nonReserved();
                }
                break;
            // Reserved words reach this point, which is why SELECT or WHERE can only serve as
            // names when quoted.
            default:
                throw new antlr.NoViableAltException(this);
            }
        }
        catch (re) {
            if (re instanceof antlr.RecognitionException) {
                localContext.exception = re;
                this.errorHandler.reportError(this, re);
                this.errorHandler.recover(this, re);
            } else {
                throw re;
            }
        }
        finally {
            this.exitRule();
        }
        return localContext;
    }
    /**
     * Parses one or more identifiers joined by dots, with no limit on their number. Table names,
     * function names, column references and the prefix of a qualified star all go through it.
     */
    public qualifiedName(): QualifiedNameContext {
        let localContext = new QualifiedNameContext(this.context, this.state);
        this.enterRule(localContext, 98, GenericSqlParser.RULE_qualifiedName);
        try {
            let alternative: number;
            this.enterOuterAlt(localContext, 1);
            {
            this.state = 784;
            this.identifier();
            this.state = 789;
            this.errorHandler.sync(this);
            // A dot does not always continue the name: in t.* the part after the dot is a star.
            // The predictor looks past the dot and returns 2 in that case, leaving both tokens to
            // selectItem.
            alternative = this.interpreter.adaptivePredict(this.tokenStream, 94, this.context);
            while (alternative !== 2 && alternative !== antlr.ATN.INVALID_ALT_NUMBER) {
                if (alternative === 1) {
                    {
                    {
                    this.state = 785;
                    this.match(GenericSqlParser.T__3);
                    this.state = 786;
                    // The parts are added in source order, so for a.b.c the last identifier is the
                    // innermost name.
                    this.identifier();
                    }
                    }
                }
                this.state = 791;
                this.errorHandler.sync(this);
                alternative = this.interpreter.adaptivePredict(this.tokenStream, 94, this.context);
            }
            }
        }
        catch (re) {
            if (re instanceof antlr.RecognitionException) {
                localContext.exception = re;
                this.errorHandler.reportError(this, re);
                this.errorHandler.recover(this, re);
            } else {
                throw re;
            }
        }
        finally {
            this.exitRule();
        }
        return localContext;
    }
    /**
     * Parses an unqualified column name for column lists, definitions, constraints and
     * assignments. Columns inside expressions do not come through here but through the column
     * reference alternative of primaryExpression, so a listener that wants all column uses has to
     * handle both.
     */
    public columnRef(): ColumnRefContext {
        let localContext = new ColumnRefContext(this.context, this.state);
        this.enterRule(localContext, 100, GenericSqlParser.RULE_columnRef);
        try {
            this.enterOuterAlt(localContext, 1);
            {
            this.state = 792;
            this.identifier();
            }
        }
        catch (re) {
            if (re instanceof antlr.RecognitionException) {
                localContext.exception = re;
                this.errorHandler.reportError(this, re);
                this.errorHandler.recover(this, re);
            } else {
                throw re;
            }
        }
        finally {
            this.exitRule();
        }
        return localContext;
    }
    /**
     * Parses the name of a table that the statement refers to, in FROM, INSERT, UPDATE, DELETE,
     * ALTER, DROP and foreign keys.
     */
    public tableName(): TableNameContext {
        let localContext = new TableNameContext(this.context, this.state);
        this.enterRule(localContext, 102, GenericSqlParser.RULE_tableName);
        try {
            this.enterOuterAlt(localContext, 1);
            {
            this.state = 794;
            this.qualifiedName();
            }
        }
        catch (re) {
            if (re instanceof antlr.RecognitionException) {
                localContext.exception = re;
                this.errorHandler.reportError(this, re);
                this.errorHandler.recover(this, re);
            } else {
                throw re;
            }
        }
        finally {
            this.exitRule();
        }
        return localContext;
    }
    /**
     * Parses the name of a table that the statement defines, in CREATE TABLE and in RENAME TO. It
     * differs from tableName only in the node it produces.
     */
    public tableNameCreate(): TableNameCreateContext {
        let localContext = new TableNameCreateContext(this.context, this.state);
        this.enterRule(localContext, 104, GenericSqlParser.RULE_tableNameCreate);
        try {
            this.enterOuterAlt(localContext, 1);
            {
            this.state = 796;
            this.qualifiedName();
            }
        }
        catch (re) {
            if (re instanceof antlr.RecognitionException) {
                localContext.exception = re;
                this.errorHandler.reportError(this, re);
                this.errorHandler.recover(this, re);
            } else {
                throw re;
            }
        }
        finally {
            this.exitRule();
        }
        return localContext;
    }
    /**
     * Consumes one keyword that may also be used as a name. The word stays a keyword token below
     * the identifier node, so its type is the keyword's type and not IDENTIFIER.
     */
    public nonReserved(): NonReservedContext {
        let localContext = new NonReservedContext(this.context, this.state);
        this.enterRule(localContext, 106, GenericSqlParser.RULE_nonReserved);
        let _la: number;
        try {
            this.enterOuterAlt(localContext, 1);
            {
            this.state = 798;
            _la = this.tokenStream.LA(1);
            // The masks hold 16 words from type 5 to 31, 15 counted from 38 and 12 counted from
            // 70. For example LIMIT is 60, minus 38 is bit 22, which is set in 509358375; LIKE,
            // 59, is bit 21, which is not. In the first mask bits 16, 17 and 30 are clear, so
            // CASE, CAST and DISTINCT stay reserved.
            if(!((((_la) & ~0x1F) === 0 && ((1 << _la) & 2939483232) !== 0) || ((((_la - 38)) & ~0x1F) === 0 && ((1 << (_la - 38)) & 509358375) !== 0) || ((((_la - 70)) & ~0x1F) === 0 && ((1 << (_la - 70)) & 3536161) !== 0))) {
            this.errorHandler.recoverInline(this);
            }
            else {
                this.errorHandler.reportMatch(this);
                this.consume();
            }
            }
        }
        catch (re) {
            if (re instanceof antlr.RecognitionException) {
                localContext.exception = re;
                this.errorHandler.reportError(this, re);
                this.errorHandler.recover(this, re);
            } else {
                throw re;
            }
        }
        finally {
            this.exitRule();
        }
        return localContext;
    }

    /**
     * Hook through which the runtime can evaluate a grammar predicate by number. The cases 14, 36
     * and 40 are relation, booleanExpression and valueExpression, the three left-recursive rules.
     */
    public override sempred(localContext: antlr.RuleContext | null, ruleIndex: number, predIndex: number): boolean {
        switch (ruleIndex) {
        case 14:
            return this.relation_sempred(localContext as RelationContext, predIndex);
        case 36:
            return this.booleanExpression_sempred(localContext as BooleanExpressionContext, predIndex);
        case 40:
            return this.valueExpression_sempred(localContext as ValueExpressionContext, predIndex);
        }
        // Rules without predicates are never held back, hence the default of true.
        return true;
    }
    /**
     * The predicate numbers run on across the three helpers: 0 belongs to relation, 1 and 2 to
     * booleanExpression, 3 to 5 to valueExpression. The level returned for each has to equal the
     * one checked inside the rule method.
     */
    private relation_sempred(localContext: RelationContext | null, predIndex: number): boolean {
        switch (predIndex) {
        case 0:
            // Level 2 for a join, the same as in the loop of relation.
            return this.precpred(this.context, 2);
        }
        return true;
    }
    /**
     * Gives AND level 2 and OR level 1. Swapping the two would make prediction disagree with the
     * precpred checks in booleanExpression.
     */
    private booleanExpression_sempred(localContext: BooleanExpressionContext | null, predIndex: number): boolean {
        switch (predIndex) {
        case 1:
            return this.precpred(this.context, 2);
        case 2:
            return this.precpred(this.context, 1);
        }
        return true;
    }
    /**
     * Gives *, / and % level 3, + and - level 2 and || level 1, in the order of the alternatives
     * in the loop of valueExpression.
     */
    private valueExpression_sempred(localContext: ValueExpressionContext | null, predIndex: number): boolean {
        switch (predIndex) {
        case 3:
            return this.precpred(this.context, 3);
        case 4:
            return this.precpred(this.context, 2);
        case 5:
            return this.precpred(this.context, 1);
        }
        return true;
    }

    /**
     * The grammar's automaton as a flat number list. The state numbers assigned in the rule
     * methods and the decision numbers given to adaptivePredict refer to it, so the list and the
     * methods only work as a matching pair and must not be edited by hand.
     */
    public static readonly _serializedATN: number[] = [
        4,1,122,801,2,0,7,0,2,1,7,1,2,2,7,2,2,3,7,3,2,4,7,4,2,5,7,5,2,6,
        7,6,2,7,7,7,2,8,7,8,2,9,7,9,2,10,7,10,2,11,7,11,2,12,7,12,2,13,7,
        13,2,14,7,14,2,15,7,15,2,16,7,16,2,17,7,17,2,18,7,18,2,19,7,19,2,
        20,7,20,2,21,7,21,2,22,7,22,2,23,7,23,2,24,7,24,2,25,7,25,2,26,7,
        26,2,27,7,27,2,28,7,28,2,29,7,29,2,30,7,30,2,31,7,31,2,32,7,32,2,
        33,7,33,2,34,7,34,2,35,7,35,2,36,7,36,2,37,7,37,2,38,7,38,2,39,7,
        39,2,40,7,40,2,41,7,41,2,42,7,42,2,43,7,43,2,44,7,44,2,45,7,45,2,
        46,7,46,2,47,7,47,2,48,7,48,2,49,7,49,2,50,7,50,2,51,7,51,2,52,7,
        52,2,53,7,53,1,0,5,0,110,8,0,10,0,12,0,113,9,0,1,0,1,0,1,1,1,1,1,
        2,1,2,3,2,121,8,2,1,3,1,3,1,3,1,3,1,3,1,3,1,3,3,3,130,8,3,1,4,3,
        4,133,8,4,1,4,1,4,1,5,1,5,3,5,139,8,5,1,5,1,5,1,5,5,5,144,8,5,10,
        5,12,5,147,9,5,1,6,1,6,1,6,1,6,1,6,1,6,1,7,1,7,1,7,3,7,158,8,7,1,
        7,5,7,161,8,7,10,7,12,7,164,9,7,1,8,1,8,1,9,1,9,1,9,1,9,1,9,3,9,
        173,8,9,1,10,1,10,3,10,177,8,10,1,10,1,10,1,10,5,10,182,8,10,10,
        10,12,10,185,9,10,1,10,3,10,188,8,10,1,10,3,10,191,8,10,1,10,3,10,
        194,8,10,1,10,3,10,197,8,10,1,10,3,10,200,8,10,1,10,3,10,203,8,10,
        1,11,1,11,1,12,1,12,3,12,209,8,12,1,12,3,12,212,8,12,1,12,1,12,1,
        12,1,12,1,12,3,12,219,8,12,1,13,1,13,1,13,1,13,5,13,225,8,13,10,
        13,12,13,228,9,13,1,14,1,14,1,14,1,14,1,14,1,14,1,14,1,14,1,14,1,
        14,5,14,240,8,14,10,14,12,14,243,9,14,1,15,3,15,246,8,15,1,15,1,
        15,3,15,250,8,15,1,15,1,15,3,15,254,8,15,1,15,1,15,3,15,258,8,15,
        1,15,3,15,261,8,15,1,16,1,16,3,16,265,8,16,1,16,3,16,268,8,16,1,
        17,1,17,1,17,1,17,1,17,3,17,275,8,17,1,18,1,18,1,18,1,19,1,19,1,
        19,3,19,283,8,19,1,19,1,19,1,19,5,19,288,8,19,10,19,12,19,291,9,
        19,1,20,1,20,1,20,1,21,1,21,1,21,1,21,1,21,5,21,301,8,21,10,21,12,
        21,304,9,21,1,22,1,22,3,22,308,8,22,1,22,1,22,3,22,312,8,22,1,23,
        1,23,1,23,1,23,3,23,318,8,23,1,24,1,24,1,24,1,24,3,24,324,8,24,1,
        24,1,24,1,25,1,25,1,25,1,25,5,25,332,8,25,10,25,12,25,335,9,25,1,
        25,1,25,1,26,1,26,1,26,1,26,1,26,1,26,5,26,345,8,26,10,26,12,26,
        348,9,26,1,26,3,26,351,8,26,1,27,1,27,1,27,1,27,1,28,1,28,1,28,1,
        28,3,28,361,8,28,1,29,1,29,1,29,1,29,1,29,3,29,368,8,29,1,29,1,29,
        1,29,1,29,1,29,5,29,375,8,29,10,29,12,29,378,9,29,1,29,1,29,1,29,
        3,29,383,8,29,1,30,1,30,3,30,387,8,30,1,31,1,31,1,31,1,31,3,31,393,
        8,31,1,31,1,31,3,31,397,8,31,1,31,1,31,3,31,401,8,31,1,32,1,32,3,
        32,405,8,32,1,32,1,32,1,32,1,32,1,32,1,32,5,32,413,8,32,10,32,12,
        32,416,9,32,1,32,1,32,1,32,1,32,1,32,1,32,1,32,5,32,425,8,32,10,
        32,12,32,428,9,32,1,32,1,32,1,32,1,32,1,32,1,32,1,32,1,32,1,32,1,
        32,1,32,1,32,1,32,5,32,443,8,32,10,32,12,32,446,9,32,1,32,1,32,1,
        32,1,32,1,32,1,32,1,32,5,32,455,8,32,10,32,12,32,458,9,32,1,32,1,
        32,3,32,462,8,32,1,33,1,33,1,33,1,33,3,33,468,8,33,1,33,1,33,1,33,
        1,33,1,33,1,33,3,33,476,8,33,1,33,1,33,1,33,1,33,1,33,3,33,483,8,
        33,1,33,1,33,1,33,1,33,1,33,1,33,1,33,1,33,1,33,1,33,1,33,1,33,1,
        33,1,33,1,33,1,33,1,33,3,33,502,8,33,1,34,1,34,1,34,1,34,3,34,508,
        8,34,1,34,1,34,1,35,1,35,1,36,1,36,1,36,1,36,3,36,518,8,36,1,36,
        1,36,1,36,1,36,1,36,1,36,5,36,526,8,36,10,36,12,36,529,9,36,1,37,
        1,37,3,37,533,8,37,1,38,1,38,1,38,1,38,3,38,539,8,38,1,38,1,38,1,
        38,1,38,1,38,5,38,546,8,38,10,38,12,38,549,9,38,1,38,1,38,1,38,3,
        38,554,8,38,1,38,1,38,1,38,1,38,1,38,1,38,3,38,562,8,38,1,38,1,38,
        1,38,1,38,1,38,1,38,3,38,570,8,38,1,38,1,38,1,38,1,38,3,38,576,8,
        38,1,38,1,38,3,38,580,8,38,1,38,1,38,1,38,3,38,585,8,38,1,38,1,38,
        1,38,3,38,590,8,38,1,39,1,39,1,40,1,40,1,40,1,40,3,40,598,8,40,1,
        40,1,40,1,40,1,40,1,40,1,40,1,40,1,40,1,40,5,40,609,8,40,10,40,12,
        40,612,9,40,1,41,1,41,1,41,1,41,3,41,618,8,41,1,41,1,41,1,41,5,41,
        623,8,41,10,41,12,41,626,9,41,3,41,628,8,41,1,41,1,41,1,41,1,41,
        4,41,634,8,41,11,41,12,41,635,1,41,1,41,3,41,640,8,41,1,41,1,41,
        1,41,1,41,1,41,4,41,647,8,41,11,41,12,41,648,1,41,1,41,3,41,653,
        8,41,1,41,1,41,1,41,1,41,1,41,1,41,1,41,1,41,1,41,1,41,1,41,1,41,
        1,41,1,41,5,41,669,8,41,10,41,12,41,672,9,41,1,41,1,41,1,41,1,41,
        1,41,1,41,1,41,1,41,1,41,1,41,1,41,1,41,1,41,1,41,1,41,1,41,1,41,
        1,41,1,41,1,41,3,41,694,8,41,1,42,1,42,1,42,1,42,1,42,1,43,1,43,
        1,43,1,43,1,44,1,44,1,44,1,44,1,44,1,44,1,44,1,44,1,44,1,44,1,44,
        1,44,1,44,3,44,718,8,44,1,44,3,44,721,8,44,1,44,1,44,1,44,1,44,1,
        44,3,44,728,8,44,1,44,3,44,731,8,44,1,44,1,44,1,44,1,44,3,44,737,
        8,44,1,44,1,44,1,44,1,44,3,44,743,8,44,1,44,1,44,1,44,1,44,1,44,
        1,44,3,44,751,8,44,1,45,1,45,1,45,1,45,5,45,757,8,45,10,45,12,45,
        760,9,45,1,45,1,45,1,46,1,46,1,46,1,46,1,47,1,47,1,47,1,47,1,47,
        1,47,1,47,1,47,3,47,776,8,47,1,48,1,48,1,48,1,48,1,48,3,48,783,8,
        48,1,49,1,49,1,49,5,49,788,8,49,10,49,12,49,791,9,49,1,50,1,50,1,
        51,1,51,1,52,1,52,1,53,1,53,1,53,0,3,28,72,80,54,0,2,4,6,8,10,12,
        14,16,18,20,22,24,26,28,30,32,34,36,38,40,42,44,46,48,50,52,54,56,
        58,60,62,64,66,68,70,72,74,76,78,80,82,84,86,88,90,92,94,96,98,100,
        102,104,106,0,8,3,0,36,36,52,52,87,87,2,0,6,6,30,30,2,0,10,10,29,
        29,2,0,39,39,57,57,1,0,95,100,1,0,101,102,1,0,103,105,22,0,5,6,10,
        10,12,15,18,18,20,21,24,27,29,29,31,31,38,40,43,43,46,46,50,51,56,
        58,60,60,63,66,70,70,75,75,78,78,80,80,82,86,88,88,90,91,895,0,111,
        1,0,0,0,2,116,1,0,0,0,4,118,1,0,0,0,6,129,1,0,0,0,8,132,1,0,0,0,
        10,136,1,0,0,0,12,148,1,0,0,0,14,154,1,0,0,0,16,165,1,0,0,0,18,172,
        1,0,0,0,20,174,1,0,0,0,22,204,1,0,0,0,24,218,1,0,0,0,26,220,1,0,
        0,0,28,229,1,0,0,0,30,260,1,0,0,0,32,262,1,0,0,0,34,274,1,0,0,0,
        36,276,1,0,0,0,38,279,1,0,0,0,40,292,1,0,0,0,42,295,1,0,0,0,44,305,
        1,0,0,0,46,313,1,0,0,0,48,319,1,0,0,0,50,327,1,0,0,0,52,338,1,0,
        0,0,54,352,1,0,0,0,56,356,1,0,0,0,58,362,1,0,0,0,60,386,1,0,0,0,
        62,388,1,0,0,0,64,404,1,0,0,0,66,463,1,0,0,0,68,503,1,0,0,0,70,511,
        1,0,0,0,72,517,1,0,0,0,74,530,1,0,0,0,76,589,1,0,0,0,78,591,1,0,
        0,0,80,597,1,0,0,0,82,693,1,0,0,0,84,695,1,0,0,0,86,700,1,0,0,0,
        88,750,1,0,0,0,90,752,1,0,0,0,92,763,1,0,0,0,94,775,1,0,0,0,96,782,
        1,0,0,0,98,784,1,0,0,0,100,792,1,0,0,0,102,794,1,0,0,0,104,796,1,
        0,0,0,106,798,1,0,0,0,108,110,3,2,1,0,109,108,1,0,0,0,110,113,1,
        0,0,0,111,109,1,0,0,0,111,112,1,0,0,0,112,114,1,0,0,0,113,111,1,
        0,0,0,114,115,5,0,0,1,115,1,1,0,0,0,116,117,3,4,2,0,117,3,1,0,0,
        0,118,120,3,6,3,0,119,121,5,108,0,0,120,119,1,0,0,0,120,121,1,0,
        0,0,121,5,1,0,0,0,122,130,3,8,4,0,123,130,3,48,24,0,124,130,3,52,
        26,0,125,130,3,56,28,0,126,130,3,58,29,0,127,130,3,66,33,0,128,130,
        3,68,34,0,129,122,1,0,0,0,129,123,1,0,0,0,129,124,1,0,0,0,129,125,
        1,0,0,0,129,126,1,0,0,0,129,127,1,0,0,0,129,128,1,0,0,0,130,7,1,
        0,0,0,131,133,3,10,5,0,132,131,1,0,0,0,132,133,1,0,0,0,133,134,1,
        0,0,0,134,135,3,14,7,0,135,9,1,0,0,0,136,138,5,94,0,0,137,139,5,
        72,0,0,138,137,1,0,0,0,138,139,1,0,0,0,139,140,1,0,0,0,140,145,3,
        12,6,0,141,142,5,1,0,0,142,144,3,12,6,0,143,141,1,0,0,0,144,147,
        1,0,0,0,145,143,1,0,0,0,145,146,1,0,0,0,146,11,1,0,0,0,147,145,1,
        0,0,0,148,149,3,96,48,0,149,150,5,9,0,0,150,151,5,2,0,0,151,152,
        3,8,4,0,152,153,5,3,0,0,153,13,1,0,0,0,154,162,3,16,8,0,155,157,
        7,0,0,0,156,158,5,6,0,0,157,156,1,0,0,0,157,158,1,0,0,0,158,159,
        1,0,0,0,159,161,3,16,8,0,160,155,1,0,0,0,161,164,1,0,0,0,162,160,
        1,0,0,0,162,163,1,0,0,0,163,15,1,0,0,0,164,162,1,0,0,0,165,166,3,
        18,9,0,166,17,1,0,0,0,167,173,3,20,10,0,168,169,5,2,0,0,169,170,
        3,8,4,0,170,171,5,3,0,0,171,173,1,0,0,0,172,167,1,0,0,0,172,168,
        1,0,0,0,173,19,1,0,0,0,174,176,5,76,0,0,175,177,3,22,11,0,176,175,
        1,0,0,0,176,177,1,0,0,0,177,178,1,0,0,0,178,183,3,24,12,0,179,180,
        5,1,0,0,180,182,3,24,12,0,181,179,1,0,0,0,182,185,1,0,0,0,183,181,
        1,0,0,0,183,184,1,0,0,0,184,187,1,0,0,0,185,183,1,0,0,0,186,188,
        3,26,13,0,187,186,1,0,0,0,187,188,1,0,0,0,188,190,1,0,0,0,189,191,
        3,36,18,0,190,189,1,0,0,0,190,191,1,0,0,0,191,193,1,0,0,0,192,194,
        3,38,19,0,193,192,1,0,0,0,193,194,1,0,0,0,194,196,1,0,0,0,195,197,
        3,40,20,0,196,195,1,0,0,0,196,197,1,0,0,0,197,199,1,0,0,0,198,200,
        3,42,21,0,199,198,1,0,0,0,199,200,1,0,0,0,200,202,1,0,0,0,201,203,
        3,46,23,0,202,201,1,0,0,0,202,203,1,0,0,0,203,21,1,0,0,0,204,205,
        7,1,0,0,205,23,1,0,0,0,206,211,3,70,35,0,207,209,5,9,0,0,208,207,
        1,0,0,0,208,209,1,0,0,0,209,210,1,0,0,0,210,212,3,96,48,0,211,208,
        1,0,0,0,211,212,1,0,0,0,212,219,1,0,0,0,213,214,3,98,49,0,214,215,
        5,4,0,0,215,216,5,103,0,0,216,219,1,0,0,0,217,219,5,103,0,0,218,
        206,1,0,0,0,218,213,1,0,0,0,218,217,1,0,0,0,219,25,1,0,0,0,220,221,
        5,42,0,0,221,226,3,28,14,0,222,223,5,1,0,0,223,225,3,28,14,0,224,
        222,1,0,0,0,225,228,1,0,0,0,226,224,1,0,0,0,226,227,1,0,0,0,227,
        27,1,0,0,0,228,226,1,0,0,0,229,230,6,14,-1,0,230,231,3,32,16,0,231,
        241,1,0,0,0,232,233,10,2,0,0,233,234,3,30,15,0,234,235,5,55,0,0,
        235,236,3,28,14,0,236,237,5,67,0,0,237,238,3,70,35,0,238,240,1,0,
        0,0,239,232,1,0,0,0,240,243,1,0,0,0,241,239,1,0,0,0,241,242,1,0,
        0,0,242,29,1,0,0,0,243,241,1,0,0,0,244,246,5,48,0,0,245,244,1,0,
        0,0,245,246,1,0,0,0,246,261,1,0,0,0,247,249,5,58,0,0,248,250,5,70,
        0,0,249,248,1,0,0,0,249,250,1,0,0,0,250,261,1,0,0,0,251,253,5,75,
        0,0,252,254,5,70,0,0,253,252,1,0,0,0,253,254,1,0,0,0,254,261,1,0,
        0,0,255,257,5,43,0,0,256,258,5,70,0,0,257,256,1,0,0,0,257,258,1,
        0,0,0,258,261,1,0,0,0,259,261,5,24,0,0,260,245,1,0,0,0,260,247,1,
        0,0,0,260,251,1,0,0,0,260,255,1,0,0,0,260,259,1,0,0,0,261,31,1,0,
        0,0,262,267,3,34,17,0,263,265,5,9,0,0,264,263,1,0,0,0,264,265,1,
        0,0,0,265,266,1,0,0,0,266,268,3,96,48,0,267,264,1,0,0,0,267,268,
        1,0,0,0,268,33,1,0,0,0,269,275,3,102,51,0,270,271,5,2,0,0,271,272,
        3,8,4,0,272,273,5,3,0,0,273,275,1,0,0,0,274,269,1,0,0,0,274,270,
        1,0,0,0,275,35,1,0,0,0,276,277,5,93,0,0,277,278,3,70,35,0,278,37,
        1,0,0,0,279,280,5,44,0,0,280,282,5,15,0,0,281,283,3,22,11,0,282,
        281,1,0,0,0,282,283,1,0,0,0,283,284,1,0,0,0,284,289,3,70,35,0,285,
        286,5,1,0,0,286,288,3,70,35,0,287,285,1,0,0,0,288,291,1,0,0,0,289,
        287,1,0,0,0,289,290,1,0,0,0,290,39,1,0,0,0,291,289,1,0,0,0,292,293,
        5,45,0,0,293,294,3,70,35,0,294,41,1,0,0,0,295,296,5,69,0,0,296,297,
        5,15,0,0,297,302,3,44,22,0,298,299,5,1,0,0,299,301,3,44,22,0,300,
        298,1,0,0,0,301,304,1,0,0,0,302,300,1,0,0,0,302,303,1,0,0,0,303,
        43,1,0,0,0,304,302,1,0,0,0,305,307,3,70,35,0,306,308,7,2,0,0,307,
        306,1,0,0,0,307,308,1,0,0,0,308,311,1,0,0,0,309,310,5,64,0,0,310,
        312,7,3,0,0,311,309,1,0,0,0,311,312,1,0,0,0,312,45,1,0,0,0,313,314,
        5,60,0,0,314,317,3,70,35,0,315,316,5,66,0,0,316,318,3,70,35,0,317,
        315,1,0,0,0,317,318,1,0,0,0,318,47,1,0,0,0,319,320,5,49,0,0,320,
        321,5,53,0,0,321,323,3,102,51,0,322,324,3,50,25,0,323,322,1,0,0,
        0,323,324,1,0,0,0,324,325,1,0,0,0,325,326,3,8,4,0,326,49,1,0,0,0,
        327,328,5,2,0,0,328,333,3,100,50,0,329,330,5,1,0,0,330,332,3,100,
        50,0,331,329,1,0,0,0,332,335,1,0,0,0,333,331,1,0,0,0,333,334,1,0,
        0,0,334,336,1,0,0,0,335,333,1,0,0,0,336,337,5,3,0,0,337,51,1,0,0,
        0,338,339,5,89,0,0,339,340,3,102,51,0,340,341,5,77,0,0,341,346,3,
        54,27,0,342,343,5,1,0,0,343,345,3,54,27,0,344,342,1,0,0,0,345,348,
        1,0,0,0,346,344,1,0,0,0,346,347,1,0,0,0,347,350,1,0,0,0,348,346,
        1,0,0,0,349,351,3,36,18,0,350,349,1,0,0,0,350,351,1,0,0,0,351,53,
        1,0,0,0,352,353,3,100,50,0,353,354,5,95,0,0,354,355,3,70,35,0,355,
        55,1,0,0,0,356,357,5,28,0,0,357,358,5,42,0,0,358,360,3,102,51,0,
        359,361,3,36,18,0,360,359,1,0,0,0,360,361,1,0,0,0,361,57,1,0,0,0,
        362,363,5,23,0,0,363,367,5,79,0,0,364,365,5,46,0,0,365,366,5,61,
        0,0,366,368,5,37,0,0,367,364,1,0,0,0,367,368,1,0,0,0,368,369,1,0,
        0,0,369,370,3,104,52,0,370,371,5,2,0,0,371,376,3,60,30,0,372,373,
        5,1,0,0,373,375,3,60,30,0,374,372,1,0,0,0,375,378,1,0,0,0,376,374,
        1,0,0,0,376,377,1,0,0,0,377,379,1,0,0,0,378,376,1,0,0,0,379,382,
        5,3,0,0,380,381,5,94,0,0,381,383,3,90,45,0,382,380,1,0,0,0,382,383,
        1,0,0,0,383,59,1,0,0,0,384,387,3,62,31,0,385,387,3,64,32,0,386,384,
        1,0,0,0,386,385,1,0,0,0,387,61,1,0,0,0,388,389,3,100,50,0,389,392,
        3,88,44,0,390,391,5,61,0,0,391,393,5,62,0,0,392,390,1,0,0,0,392,
        393,1,0,0,0,393,396,1,0,0,0,394,395,5,27,0,0,395,397,3,70,35,0,396,
        394,1,0,0,0,396,397,1,0,0,0,397,400,1,0,0,0,398,399,5,71,0,0,399,
        401,5,56,0,0,400,398,1,0,0,0,400,401,1,0,0,0,401,63,1,0,0,0,402,
        403,5,22,0,0,403,405,3,96,48,0,404,402,1,0,0,0,404,405,1,0,0,0,405,
        461,1,0,0,0,406,407,5,71,0,0,407,408,5,56,0,0,408,409,5,2,0,0,409,
        414,3,100,50,0,410,411,5,1,0,0,411,413,3,100,50,0,412,410,1,0,0,
        0,413,416,1,0,0,0,414,412,1,0,0,0,414,415,1,0,0,0,415,417,1,0,0,
        0,416,414,1,0,0,0,417,418,5,3,0,0,418,462,1,0,0,0,419,420,5,88,0,
        0,420,421,5,2,0,0,421,426,3,100,50,0,422,423,5,1,0,0,423,425,3,100,
        50,0,424,422,1,0,0,0,425,428,1,0,0,0,426,424,1,0,0,0,426,427,1,0,
        0,0,427,429,1,0,0,0,428,426,1,0,0,0,429,430,5,3,0,0,430,462,1,0,
        0,0,431,432,5,19,0,0,432,433,5,2,0,0,433,434,3,70,35,0,434,435,5,
        3,0,0,435,462,1,0,0,0,436,437,5,41,0,0,437,438,5,56,0,0,438,439,
        5,2,0,0,439,444,3,100,50,0,440,441,5,1,0,0,441,443,3,100,50,0,442,
        440,1,0,0,0,443,446,1,0,0,0,444,442,1,0,0,0,444,445,1,0,0,0,445,
        447,1,0,0,0,446,444,1,0,0,0,447,448,5,3,0,0,448,449,5,73,0,0,449,
        450,3,102,51,0,450,451,5,2,0,0,451,456,3,100,50,0,452,453,5,1,0,
        0,453,455,3,100,50,0,454,452,1,0,0,0,455,458,1,0,0,0,456,454,1,0,
        0,0,456,457,1,0,0,0,457,459,1,0,0,0,458,456,1,0,0,0,459,460,5,3,
        0,0,460,462,1,0,0,0,461,406,1,0,0,0,461,419,1,0,0,0,461,431,1,0,
        0,0,461,436,1,0,0,0,462,65,1,0,0,0,463,464,5,7,0,0,464,467,5,79,
        0,0,465,466,5,46,0,0,466,468,5,37,0,0,467,465,1,0,0,0,467,468,1,
        0,0,0,468,469,1,0,0,0,469,501,3,102,51,0,470,471,5,5,0,0,471,475,
        5,21,0,0,472,473,5,46,0,0,473,474,5,61,0,0,474,476,5,37,0,0,475,
        472,1,0,0,0,475,476,1,0,0,0,476,477,1,0,0,0,477,502,3,62,31,0,478,
        479,5,32,0,0,479,482,5,21,0,0,480,481,5,46,0,0,481,483,5,37,0,0,
        482,480,1,0,0,0,482,483,1,0,0,0,483,484,1,0,0,0,484,502,3,100,50,
        0,485,486,5,74,0,0,486,487,5,85,0,0,487,502,3,104,52,0,488,489,5,
        7,0,0,489,490,5,21,0,0,490,491,3,100,50,0,491,492,5,77,0,0,492,493,
        5,27,0,0,493,494,3,70,35,0,494,502,1,0,0,0,495,496,5,7,0,0,496,497,
        5,21,0,0,497,498,3,100,50,0,498,499,5,32,0,0,499,500,5,27,0,0,500,
        502,1,0,0,0,501,470,1,0,0,0,501,478,1,0,0,0,501,485,1,0,0,0,501,
        488,1,0,0,0,501,495,1,0,0,0,502,67,1,0,0,0,503,504,5,32,0,0,504,
        507,5,79,0,0,505,506,5,46,0,0,506,508,5,37,0,0,507,505,1,0,0,0,507,
        508,1,0,0,0,508,509,1,0,0,0,509,510,3,102,51,0,510,69,1,0,0,0,511,
        512,3,72,36,0,512,71,1,0,0,0,513,514,6,36,-1,0,514,518,3,74,37,0,
        515,516,5,61,0,0,516,518,3,72,36,3,517,513,1,0,0,0,517,515,1,0,0,
        0,518,527,1,0,0,0,519,520,10,2,0,0,520,521,5,8,0,0,521,526,3,72,
        36,3,522,523,10,1,0,0,523,524,5,68,0,0,524,526,3,72,36,2,525,519,
        1,0,0,0,525,522,1,0,0,0,526,529,1,0,0,0,527,525,1,0,0,0,527,528,
        1,0,0,0,528,73,1,0,0,0,529,527,1,0,0,0,530,532,3,80,40,0,531,533,
        3,76,38,0,532,531,1,0,0,0,532,533,1,0,0,0,533,75,1,0,0,0,534,535,
        3,78,39,0,535,536,3,80,40,0,536,590,1,0,0,0,537,539,5,61,0,0,538,
        537,1,0,0,0,538,539,1,0,0,0,539,540,1,0,0,0,540,541,5,47,0,0,541,
        542,5,2,0,0,542,547,3,70,35,0,543,544,5,1,0,0,544,546,3,70,35,0,
        545,543,1,0,0,0,546,549,1,0,0,0,547,545,1,0,0,0,547,548,1,0,0,0,
        548,550,1,0,0,0,549,547,1,0,0,0,550,551,5,3,0,0,551,590,1,0,0,0,
        552,554,5,61,0,0,553,552,1,0,0,0,553,554,1,0,0,0,554,555,1,0,0,0,
        555,556,5,47,0,0,556,557,5,2,0,0,557,558,3,8,4,0,558,559,5,3,0,0,
        559,590,1,0,0,0,560,562,5,61,0,0,561,560,1,0,0,0,561,562,1,0,0,0,
        562,563,1,0,0,0,563,564,5,11,0,0,564,565,3,80,40,0,565,566,5,8,0,
        0,566,567,3,80,40,0,567,590,1,0,0,0,568,570,5,61,0,0,569,568,1,0,
        0,0,569,570,1,0,0,0,570,571,1,0,0,0,571,572,5,59,0,0,572,575,3,80,
        40,0,573,574,5,35,0,0,574,576,3,80,40,0,575,573,1,0,0,0,575,576,
        1,0,0,0,576,590,1,0,0,0,577,579,5,54,0,0,578,580,5,61,0,0,579,578,
        1,0,0,0,579,580,1,0,0,0,580,581,1,0,0,0,581,590,5,62,0,0,582,584,
        5,54,0,0,583,585,5,61,0,0,584,583,1,0,0,0,584,585,1,0,0,0,585,586,
        1,0,0,0,586,587,5,30,0,0,587,588,5,42,0,0,588,590,3,80,40,0,589,
        534,1,0,0,0,589,538,1,0,0,0,589,553,1,0,0,0,589,561,1,0,0,0,589,
        569,1,0,0,0,589,577,1,0,0,0,589,582,1,0,0,0,590,77,1,0,0,0,591,592,
        7,4,0,0,592,79,1,0,0,0,593,594,6,40,-1,0,594,598,3,82,41,0,595,596,
        7,5,0,0,596,598,3,80,40,4,597,593,1,0,0,0,597,595,1,0,0,0,598,610,
        1,0,0,0,599,600,10,3,0,0,600,601,7,6,0,0,601,609,3,80,40,4,602,603,
        10,2,0,0,603,604,7,5,0,0,604,609,3,80,40,3,605,606,10,1,0,0,606,
        607,5,106,0,0,607,609,3,80,40,2,608,599,1,0,0,0,608,602,1,0,0,0,
        608,605,1,0,0,0,609,612,1,0,0,0,610,608,1,0,0,0,610,611,1,0,0,0,
        611,81,1,0,0,0,612,610,1,0,0,0,613,694,3,94,47,0,614,615,3,98,49,
        0,615,627,5,2,0,0,616,618,3,22,11,0,617,616,1,0,0,0,617,618,1,0,
        0,0,618,619,1,0,0,0,619,624,3,70,35,0,620,621,5,1,0,0,621,623,3,
        70,35,0,622,620,1,0,0,0,623,626,1,0,0,0,624,622,1,0,0,0,624,625,
        1,0,0,0,625,628,1,0,0,0,626,624,1,0,0,0,627,617,1,0,0,0,627,628,
        1,0,0,0,628,629,1,0,0,0,629,630,5,3,0,0,630,694,1,0,0,0,631,633,
        5,16,0,0,632,634,3,84,42,0,633,632,1,0,0,0,634,635,1,0,0,0,635,633,
        1,0,0,0,635,636,1,0,0,0,636,639,1,0,0,0,637,638,5,33,0,0,638,640,
        3,70,35,0,639,637,1,0,0,0,639,640,1,0,0,0,640,641,1,0,0,0,641,642,
        5,34,0,0,642,694,1,0,0,0,643,644,5,16,0,0,644,646,3,70,35,0,645,
        647,3,84,42,0,646,645,1,0,0,0,647,648,1,0,0,0,648,646,1,0,0,0,648,
        649,1,0,0,0,649,652,1,0,0,0,650,651,5,33,0,0,651,653,3,70,35,0,652,
        650,1,0,0,0,652,653,1,0,0,0,653,654,1,0,0,0,654,655,5,34,0,0,655,
        694,1,0,0,0,656,657,5,17,0,0,657,658,5,2,0,0,658,659,3,70,35,0,659,
        660,5,9,0,0,660,661,3,88,44,0,661,662,5,3,0,0,662,694,1,0,0,0,663,
        664,5,20,0,0,664,665,5,2,0,0,665,670,3,70,35,0,666,667,5,1,0,0,667,
        669,3,70,35,0,668,666,1,0,0,0,669,672,1,0,0,0,670,668,1,0,0,0,670,
        671,1,0,0,0,671,673,1,0,0,0,672,670,1,0,0,0,673,674,5,3,0,0,674,
        694,1,0,0,0,675,676,5,63,0,0,676,677,5,2,0,0,677,678,3,80,40,0,678,
        679,5,1,0,0,679,680,3,80,40,0,680,681,5,3,0,0,681,694,1,0,0,0,682,
        683,5,2,0,0,683,684,3,70,35,0,684,685,5,3,0,0,685,694,1,0,0,0,686,
        687,5,37,0,0,687,688,5,2,0,0,688,689,3,8,4,0,689,690,5,3,0,0,690,
        694,1,0,0,0,691,694,3,86,43,0,692,694,3,98,49,0,693,613,1,0,0,0,
        693,614,1,0,0,0,693,631,1,0,0,0,693,643,1,0,0,0,693,656,1,0,0,0,
        693,663,1,0,0,0,693,675,1,0,0,0,693,682,1,0,0,0,693,686,1,0,0,0,
        693,691,1,0,0,0,693,692,1,0,0,0,694,83,1,0,0,0,695,696,5,92,0,0,
        696,697,3,70,35,0,697,698,5,81,0,0,698,699,3,70,35,0,699,85,1,0,
        0,0,700,701,5,2,0,0,701,702,3,8,4,0,702,703,5,3,0,0,703,87,1,0,0,
        0,704,751,5,14,0,0,705,751,5,84,0,0,706,751,5,78,0,0,707,751,5,50,
        0,0,708,751,5,51,0,0,709,751,5,12,0,0,710,751,5,40,0,0,711,751,5,
        31,0,0,712,720,5,26,0,0,713,714,5,2,0,0,714,717,5,111,0,0,715,716,
        5,1,0,0,716,718,5,111,0,0,717,715,1,0,0,0,717,718,1,0,0,0,718,719,
        1,0,0,0,719,721,5,3,0,0,720,713,1,0,0,0,720,721,1,0,0,0,721,751,
        1,0,0,0,722,730,5,65,0,0,723,724,5,2,0,0,724,727,5,111,0,0,725,726,
        5,1,0,0,726,728,5,111,0,0,727,725,1,0,0,0,727,728,1,0,0,0,728,729,
        1,0,0,0,729,731,5,3,0,0,730,723,1,0,0,0,730,731,1,0,0,0,731,751,
        1,0,0,0,732,736,5,90,0,0,733,734,5,2,0,0,734,735,5,111,0,0,735,737,
        5,3,0,0,736,733,1,0,0,0,736,737,1,0,0,0,737,751,1,0,0,0,738,742,
        5,18,0,0,739,740,5,2,0,0,740,741,5,111,0,0,741,743,5,3,0,0,742,739,
        1,0,0,0,742,743,1,0,0,0,743,751,1,0,0,0,744,751,5,80,0,0,745,751,
        5,25,0,0,746,751,5,82,0,0,747,751,5,83,0,0,748,751,5,13,0,0,749,
        751,5,91,0,0,750,704,1,0,0,0,750,705,1,0,0,0,750,706,1,0,0,0,750,
        707,1,0,0,0,750,708,1,0,0,0,750,709,1,0,0,0,750,710,1,0,0,0,750,
        711,1,0,0,0,750,712,1,0,0,0,750,722,1,0,0,0,750,732,1,0,0,0,750,
        738,1,0,0,0,750,744,1,0,0,0,750,745,1,0,0,0,750,746,1,0,0,0,750,
        747,1,0,0,0,750,748,1,0,0,0,750,749,1,0,0,0,751,89,1,0,0,0,752,753,
        5,2,0,0,753,758,3,92,46,0,754,755,5,1,0,0,755,757,3,92,46,0,756,
        754,1,0,0,0,757,760,1,0,0,0,758,756,1,0,0,0,758,759,1,0,0,0,759,
        761,1,0,0,0,760,758,1,0,0,0,761,762,5,3,0,0,762,91,1,0,0,0,763,764,
        3,96,48,0,764,765,5,95,0,0,765,766,3,94,47,0,766,93,1,0,0,0,767,
        776,5,62,0,0,768,776,5,86,0,0,769,776,5,38,0,0,770,776,5,111,0,0,
        771,776,5,112,0,0,772,776,5,113,0,0,773,776,5,109,0,0,774,776,5,
        110,0,0,775,767,1,0,0,0,775,768,1,0,0,0,775,769,1,0,0,0,775,770,
        1,0,0,0,775,771,1,0,0,0,775,772,1,0,0,0,775,773,1,0,0,0,775,774,
        1,0,0,0,776,95,1,0,0,0,777,783,5,114,0,0,778,783,5,115,0,0,779,783,
        5,116,0,0,780,783,5,117,0,0,781,783,3,106,53,0,782,777,1,0,0,0,782,
        778,1,0,0,0,782,779,1,0,0,0,782,780,1,0,0,0,782,781,1,0,0,0,783,
        97,1,0,0,0,784,789,3,96,48,0,785,786,5,4,0,0,786,788,3,96,48,0,787,
        785,1,0,0,0,788,791,1,0,0,0,789,787,1,0,0,0,789,790,1,0,0,0,790,
        99,1,0,0,0,791,789,1,0,0,0,792,793,3,96,48,0,793,101,1,0,0,0,794,
        795,3,98,49,0,795,103,1,0,0,0,796,797,3,98,49,0,797,105,1,0,0,0,
        798,799,7,7,0,0,799,107,1,0,0,0,95,111,120,129,132,138,145,157,162,
        172,176,183,187,190,193,196,199,202,208,211,218,226,241,245,249,
        253,257,260,264,267,274,282,289,302,307,311,317,323,333,346,350,
        360,367,376,382,386,392,396,400,404,414,426,444,456,461,467,475,
        482,501,507,517,525,527,532,538,547,553,561,569,575,579,584,589,
        597,608,610,617,624,627,635,639,648,652,670,693,717,720,727,730,
        736,742,750,758,775,782,789
    ];

    /**
     * Cache for the deserialized automaton. It stays undefined until the getter below is used for
     * the first time.
     */
    private static __ATN: antlr.ATN;
    /**
     * Deserializes the number list on first use and returns the same object afterwards. Sharing it
     * matters because the DFAs in decisionsToDFA refer to its decision states. The list itself is
     * initialised further up in the class, before anything calls this getter.
     */
    public static get _ATN(): antlr.ATN {
        if (!GenericSqlParser.__ATN) {
            GenericSqlParser.__ATN = new antlr.ATNDeserializer().deserialize(GenericSqlParser._serializedATN);
        }

        return GenericSqlParser.__ATN;
    }


    /**
     * Built once from the two name arrays, which have to be initialised before it; static fields
     * are set in source order. With no display names given, a token is shown by its literal text
     * if it has one and by its symbolic name otherwise.
     */
    private static readonly vocabulary = new antlr.Vocabulary(GenericSqlParser.literalNames, GenericSqlParser.symbolicNames, []);

    /**
     * The runtime asks for this when it formats messages such as the list of expected tokens.
     */
    public override get vocabulary(): antlr.Vocabulary {
        return GenericSqlParser.vocabulary;
    }

    /**
     * One initially empty DFA per decision point, indexed by the decision number passed to
     * adaptivePredict. The simulator fills them in while parsing, so repeated input shapes are
     * decided faster. This initialiser already reads _ATN, so the automaton is deserialized when
     * the class is loaded and not at the first parse.
     */
    private static readonly decisionsToDFA = GenericSqlParser._ATN.decisionToState.map( (ds: antlr.DecisionState, index: number) => new antlr.DFA(ds, index) );
}

/**
 * Root node of a parsed script. Like the other context classes it stores no results of its own:
 * accessors search the direct children by token type or node class, ruleIndex names the rule, and
 * enterRule and exitRule forward tree-walk events to a listener.
 */
export class ProgramContext extends antlr.ParserRuleContext {
    public constructor(parent: antlr.ParserRuleContext | null, invokingState: number) {
        super(parent, invokingState);
    }
    /**
     * The exclamation mark silences the type checker and checks nothing at run time. After error
     * recovery a token or child the grammar demands can be absent, so accessors typed as non-null
     * can still return null on a node that has an error.
     */
    public EOF(): antlr.TerminalNode {
        return this.getToken(GenericSqlParser.EOF, 0)!;
    }
    public statements(): StatementsContext[];
    public statements(i: number): StatementsContext | null;
    /**
     * Without an index all matching children are returned, as an empty array when there are none;
     * with an index the result is that child or null. Indexes start at 0 and count only children
     * of this class, not separators.
     */
    public statements(i?: number): StatementsContext[] | StatementsContext | null {
        if (i === undefined) {
            return this.getRuleContexts(StatementsContext);
        }

        return this.getRuleContext(i, StatementsContext);
    }
    public override get ruleIndex(): number {
        return GenericSqlParser.RULE_program;
    }
    /**
     * Listener methods are optional, so the call is made only if the listener defines one. Calling
     * it through the listener object keeps its this intact.
     */
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterProgram) {
             listener.enterProgram(this);
        }
    }
    /**
     * Fires after the children have been walked, so results gathered from them are complete at
     * this point.
     */
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitProgram) {
             listener.exitProgram(this);
        }
    }
}


/**
 * Holds one singleStatement. Splitting a script into statements can be done by listening for this
 * node, since one is created per statement.
 */
export class StatementsContext extends antlr.ParserRuleContext {
    public constructor(parent: antlr.ParserRuleContext | null, invokingState: number) {
        super(parent, invokingState);
    }
    public singleStatement(): SingleStatementContext {
        return this.getRuleContext(0, SingleStatementContext)!;
    }
    public override get ruleIndex(): number {
        return GenericSqlParser.RULE_statements;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterStatements) {
             listener.enterStatements(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitStatements) {
             listener.exitStatements(this);
        }
    }
}


/**
 * A statement and its optional semicolon. The semicolon lies inside this node, so text cut out by
 * its start and stop tokens includes it, while the text of the child statement does not.
 */
export class SingleStatementContext extends antlr.ParserRuleContext {
    public constructor(parent: antlr.ParserRuleContext | null, invokingState: number) {
        super(parent, invokingState);
    }
    public statement(): StatementContext {
        return this.getRuleContext(0, StatementContext)!;
    }
    /**
     * Null when the statement was ended by the next statement or by the end of input instead of a
     * semicolon.
     */
    public SEMICOLON(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.SEMICOLON, 0);
    }
    public override get ruleIndex(): number {
        return GenericSqlParser.RULE_singleStatement;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterSingleStatement) {
             listener.enterSingleStatement(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitSingleStatement) {
             listener.exitSingleStatement(this);
        }
    }
}


/**
 * Common base of the seven statement kinds. A tree from valid input contains only the subclasses;
 * this class itself remains in the tree when no alternative could be chosen, and it has no
 * listener methods of its own.
 */
export class StatementContext extends antlr.ParserRuleContext {
    public constructor(parent: antlr.ParserRuleContext | null, invokingState: number) {
        super(parent, invokingState);
    }
    public override get ruleIndex(): number {
        return GenericSqlParser.RULE_statement;
    }
    /**
     * Takes over the position data of another node of this rule. The subclass constructors use it
     * to replace the generic node created on entry to the rule.
     */
    public override copyFrom(ctx: StatementContext): void {
        super.copyFrom(ctx);
    }
}
/**
 * Marks a statement that is a DELETE. The details are one level down in DeleteStatementContext, so
 * a walk fires enterDelete and then enterDeleteStatement for the same text.
 */
export class DeleteContext extends StatementContext {
    public constructor(ctx: StatementContext) {
        // Parent and invoking state come from the generic node, and copyFrom then carries over the
        // start token as well. Children are parsed only after this, so there are none to move.
        super(ctx.parent, ctx.invokingState);
        super.copyFrom(ctx);
    }
    public deleteStatement(): DeleteStatementContext {
        return this.getRuleContext(0, DeleteStatementContext)!;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterDelete) {
             listener.enterDelete(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitDelete) {
             listener.exitDelete(this);
        }
    }
}
/**
 * Marks an ALTER TABLE statement. It has a single child, which holds the table name and the
 * action.
 */
export class AlterTableContext extends StatementContext {
    public constructor(ctx: StatementContext) {
        super(ctx.parent, ctx.invokingState);
        super.copyFrom(ctx);
    }
    public alterTableStatement(): AlterTableStatementContext {
        return this.getRuleContext(0, AlterTableStatementContext)!;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterAlterTable) {
             listener.enterAlterTable(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitAlterTable) {
             listener.exitAlterTable(this);
        }
    }
}
/**
 * Marks a CREATE TABLE statement; name, columns and constraints are in its one child.
 */
export class CreateTableContext extends StatementContext {
    public constructor(ctx: StatementContext) {
        super(ctx.parent, ctx.invokingState);
        super.copyFrom(ctx);
    }
    public createTableStatement(): CreateTableStatementContext {
        return this.getRuleContext(0, CreateTableStatementContext)!;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterCreateTable) {
             listener.enterCreateTable(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitCreateTable) {
             listener.exitCreateTable(this);
        }
    }
}
/**
 * A statement that is a query. It is the only one of the seven kinds whose child, queryStatement,
 * can also appear deeper in other statements, so this wrapper is what identifies a query at the
 * top level.
 */
export class StatementDefaultContext extends StatementContext {
    public constructor(ctx: StatementContext) {
        super(ctx.parent, ctx.invokingState);
        super.copyFrom(ctx);
    }
    public queryStatement(): QueryStatementContext {
        return this.getRuleContext(0, QueryStatementContext)!;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterStatementDefault) {
             listener.enterStatementDefault(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitStatementDefault) {
             listener.exitStatementDefault(this);
        }
    }
}
/**
 * Marks an INSERT statement. The query that supplies the rows is nested below insertStatement and
 * does not get a StatementDefaultContext.
 */
export class InsertContext extends StatementContext {
    public constructor(ctx: StatementContext) {
        super(ctx.parent, ctx.invokingState);
        super.copyFrom(ctx);
    }
    public insertStatement(): InsertStatementContext {
        return this.getRuleContext(0, InsertStatementContext)!;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterInsert) {
             listener.enterInsert(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitInsert) {
             listener.exitInsert(this);
        }
    }
}
/**
 * Marks an UPDATE statement and wraps the node with the table, the assignments and the condition.
 */
export class UpdateContext extends StatementContext {
    public constructor(ctx: StatementContext) {
        super(ctx.parent, ctx.invokingState);
        super.copyFrom(ctx);
    }
    public updateStatement(): UpdateStatementContext {
        return this.getRuleContext(0, UpdateStatementContext)!;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterUpdate) {
             listener.enterUpdate(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitUpdate) {
             listener.exitUpdate(this);
        }
    }
}
/**
 * Marks a DROP TABLE statement and wraps the node with the table name.
 */
export class DropTableContext extends StatementContext {
    public constructor(ctx: StatementContext) {
        super(ctx.parent, ctx.invokingState);
        super.copyFrom(ctx);
    }
    public dropTableStatement(): DropTableStatementContext {
        return this.getRuleContext(0, DropTableStatementContext)!;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterDropTable) {
             listener.enterDropTable(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitDropTable) {
             listener.exitDropTable(this);
        }
    }
}


/**
 * A query with its optional WITH clause. Nodes of this class nest, so a listener that keeps a
 * scope per query should push on enter and pop on exit.
 */
export class QueryStatementContext extends antlr.ParserRuleContext {
    public constructor(parent: antlr.ParserRuleContext | null, invokingState: number) {
        super(parent, invokingState);
    }
    public queryNoWith(): QueryNoWithContext {
        return this.getRuleContext(0, QueryNoWithContext)!;
    }
    /**
     * Null when the query has no WITH. Names defined by an outer query's clause are not repeated
     * here, so a name lookup has to climb through the parents.
     */
    public withClause(): WithClauseContext | null {
        return this.getRuleContext(0, WithClauseContext);
    }
    public override get ruleIndex(): number {
        return GenericSqlParser.RULE_queryStatement;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterQueryStatement) {
             listener.enterQueryStatement(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitQueryStatement) {
             listener.exitQueryStatement(this);
        }
    }
}


/**
 * The WITH clause. The named queries are returned in source order, which matters to a consumer
 * that lets a later one refer to earlier ones.
 */
export class WithClauseContext extends antlr.ParserRuleContext {
    public constructor(parent: antlr.ParserRuleContext | null, invokingState: number) {
        super(parent, invokingState);
    }
    public KW_WITH(): antlr.TerminalNode {
        return this.getToken(GenericSqlParser.KW_WITH, 0)!;
    }
    public namedQuery(): NamedQueryContext[];
    public namedQuery(i: number): NamedQueryContext | null;
    public namedQuery(i?: number): NamedQueryContext[] | NamedQueryContext | null {
        if (i === undefined) {
            return this.getRuleContexts(NamedQueryContext);
        }

        return this.getRuleContext(i, NamedQueryContext);
    }
    /**
     * Not null if RECURSIVE was written; the flag holds for the whole clause.
     */
    public KW_RECURSIVE(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_RECURSIVE, 0);
    }
    public override get ruleIndex(): number {
        return GenericSqlParser.RULE_withClause;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterWithClause) {
             listener.enterWithClause(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitWithClause) {
             listener.exitWithClause(this);
        }
    }
}


/**
 * One named query of a WITH clause.
 */
export class NamedQueryContext extends antlr.ParserRuleContext {
    /**
     * The defined name, the same node that identifier() returns. It stays undefined if parsing
     * failed before the name was complete.
     */
    public _name?: IdentifierContext;
    public constructor(parent: antlr.ParserRuleContext | null, invokingState: number) {
        super(parent, invokingState);
    }
    public KW_AS(): antlr.TerminalNode {
        return this.getToken(GenericSqlParser.KW_AS, 0)!;
    }
    public queryStatement(): QueryStatementContext {
        return this.getRuleContext(0, QueryStatementContext)!;
    }
    public identifier(): IdentifierContext {
        return this.getRuleContext(0, IdentifierContext)!;
    }
    public override get ruleIndex(): number {
        return GenericSqlParser.RULE_namedQuery;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterNamedQuery) {
             listener.enterNamedQuery(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitNamedQuery) {
             listener.exitNamedQuery(this);
        }
    }
}


/**
 * A chain of set operations, or a single query term when no operator follows. Operators and terms
 * are direct children in source order: n terms come with n - 1 operators.
 */
export class QueryNoWithContext extends antlr.ParserRuleContext {
    public constructor(parent: antlr.ParserRuleContext | null, invokingState: number) {
        super(parent, invokingState);
    }
    public queryTerm(): QueryTermContext[];
    public queryTerm(i: number): QueryTermContext | null;
    public queryTerm(i?: number): QueryTermContext[] | QueryTermContext | null {
        if (i === undefined) {
            return this.getRuleContexts(QueryTermContext);
        }

        return this.getRuleContext(i, QueryTermContext);
    }
    public KW_UNION(): antlr.TerminalNode[];
    public KW_UNION(i: number): antlr.TerminalNode | null;
    /**
     * Returns the UNION tokens only. With different operators in one chain the separate lists lose
     * their relative order, so to pair operators with terms one has to walk the children.
     */
    public KW_UNION(i?: number): antlr.TerminalNode | null | antlr.TerminalNode[] {
    	if (i === undefined) {
    		return this.getTokens(GenericSqlParser.KW_UNION);
    	} else {
    		return this.getToken(GenericSqlParser.KW_UNION, i);
    	}
    }
    public KW_INTERSECT(): antlr.TerminalNode[];
    public KW_INTERSECT(i: number): antlr.TerminalNode | null;
    public KW_INTERSECT(i?: number): antlr.TerminalNode | null | antlr.TerminalNode[] {
    	if (i === undefined) {
    		return this.getTokens(GenericSqlParser.KW_INTERSECT);
    	} else {
    		return this.getToken(GenericSqlParser.KW_INTERSECT, i);
    	}
    }
    public KW_EXCEPT(): antlr.TerminalNode[];
    public KW_EXCEPT(i: number): antlr.TerminalNode | null;
    public KW_EXCEPT(i?: number): antlr.TerminalNode | null | antlr.TerminalNode[] {
    	if (i === undefined) {
    		return this.getTokens(GenericSqlParser.KW_EXCEPT);
    	} else {
    		return this.getToken(GenericSqlParser.KW_EXCEPT, i);
    	}
    }
    public KW_ALL(): antlr.TerminalNode[];
    public KW_ALL(i: number): antlr.TerminalNode | null;
    /**
     * The index counts ALL tokens and not operators. In a UNION b UNION ALL c, KW_ALL(0) belongs
     * to the second UNION, so the position among the children is needed to see which operator it
     * modifies.
     */
    public KW_ALL(i?: number): antlr.TerminalNode | null | antlr.TerminalNode[] {
    	if (i === undefined) {
    		return this.getTokens(GenericSqlParser.KW_ALL);
    	} else {
    		return this.getToken(GenericSqlParser.KW_ALL, i);
    	}
    }
    public override get ruleIndex(): number {
        return GenericSqlParser.RULE_queryNoWith;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterQueryNoWith) {
             listener.enterQueryNoWith(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitQueryNoWith) {
             listener.exitQueryNoWith(this);
        }
    }
}


/**
 * One operand of a set operation. It has a single child and is also present when the query has no
 * set operation.
 */
export class QueryTermContext extends antlr.ParserRuleContext {
    public constructor(parent: antlr.ParserRuleContext | null, invokingState: number) {
        super(parent, invokingState);
    }
    public queryPrimary(): QueryPrimaryContext {
        return this.getRuleContext(0, QueryPrimaryContext)!;
    }
    public override get ruleIndex(): number {
        return GenericSqlParser.RULE_queryTerm;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterQueryTerm) {
             listener.enterQueryTerm(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitQueryTerm) {
             listener.exitQueryTerm(this);
        }
    }
}


/**
 * Either a SELECT block or a nested query in parentheses. On a node without errors exactly one of
 * the two accessors returns a node.
 */
export class QueryPrimaryContext extends antlr.ParserRuleContext {
    public constructor(parent: antlr.ParserRuleContext | null, invokingState: number) {
        super(parent, invokingState);
    }
    public querySpecification(): QuerySpecificationContext | null {
        return this.getRuleContext(0, QuerySpecificationContext);
    }
    /**
     * Not null for the form in parentheses. The nested query may hold its own ORDER BY and LIMIT,
     * which then apply only inside the parentheses.
     */
    public queryStatement(): QueryStatementContext | null {
        return this.getRuleContext(0, QueryStatementContext);
    }
    public override get ruleIndex(): number {
        return GenericSqlParser.RULE_queryPrimary;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterQueryPrimary) {
             listener.enterQueryPrimary(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitQueryPrimary) {
             listener.exitQueryPrimary(this);
        }
    }
}


/**
 * One SELECT block. The accessors for the clauses return null for those not written; the select
 * list and the SELECT keyword are the only required parts.
 */
export class QuerySpecificationContext extends antlr.ParserRuleContext {
    public constructor(parent: antlr.ParserRuleContext | null, invokingState: number) {
        super(parent, invokingState);
    }
    public KW_SELECT(): antlr.TerminalNode {
        return this.getToken(GenericSqlParser.KW_SELECT, 0)!;
    }
    public selectItem(): SelectItemContext[];
    public selectItem(i: number): SelectItemContext | null;
    public selectItem(i?: number): SelectItemContext[] | SelectItemContext | null {
        if (i === undefined) {
            return this.getRuleContexts(SelectItemContext);
        }

        return this.getRuleContext(i, SelectItemContext);
    }
    /**
     * Set only for a quantifier directly after SELECT. Quantifiers in function calls or GROUP BY
     * are on their own nodes, since the search covers direct children alone.
     */
    public setQuantifier(): SetQuantifierContext | null {
        return this.getRuleContext(0, SetQuantifierContext);
    }
    public fromClause(): FromClauseContext | null {
        return this.getRuleContext(0, FromClauseContext);
    }
    public whereClause(): WhereClauseContext | null {
        return this.getRuleContext(0, WhereClauseContext);
    }
    public groupByClause(): GroupByClauseContext | null {
        return this.getRuleContext(0, GroupByClauseContext);
    }
    public havingClause(): HavingClauseContext | null {
        return this.getRuleContext(0, HavingClauseContext);
    }
    public orderByClause(): OrderByClauseContext | null {
        return this.getRuleContext(0, OrderByClauseContext);
    }
    public limitClause(): LimitClauseContext | null {
        return this.getRuleContext(0, LimitClauseContext);
    }
    public override get ruleIndex(): number {
        return GenericSqlParser.RULE_querySpecification;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterQuerySpecification) {
             listener.enterQuerySpecification(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitQuerySpecification) {
             listener.exitQuerySpecification(this);
        }
    }
}


/**
 * Holds ALL or DISTINCT. On a valid node one of the two accessors is null and the other is not.
 */
export class SetQuantifierContext extends antlr.ParserRuleContext {
    public constructor(parent: antlr.ParserRuleContext | null, invokingState: number) {
        super(parent, invokingState);
    }
    public KW_DISTINCT(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_DISTINCT, 0);
    }
    public KW_ALL(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_ALL, 0);
    }
    public override get ruleIndex(): number {
        return GenericSqlParser.RULE_setQuantifier;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterSetQuantifier) {
             listener.enterSetQuantifier(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitSetQuantifier) {
             listener.exitSetQuantifier(this);
        }
    }
}


/**
 * One output column. If expression() is set it is the expression form; if ASTERISK() is set it is
 * a star, qualified when qualifiedName() is set too. The star of a multiplication does not show up
 * here, as it lies deeper inside the expression.
 */
export class SelectItemContext extends antlr.ParserRuleContext {
    public constructor(parent: antlr.ParserRuleContext | null, invokingState: number) {
        super(parent, invokingState);
    }
    public expression(): ExpressionContext | null {
        return this.getRuleContext(0, ExpressionContext);
    }
    /**
     * The alias, with or without AS. It is null for the star forms and for expressions without an
     * alias.
     */
    public identifier(): IdentifierContext | null {
        return this.getRuleContext(0, IdentifierContext);
    }
    public KW_AS(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_AS, 0);
    }
    public qualifiedName(): QualifiedNameContext | null {
        return this.getRuleContext(0, QualifiedNameContext);
    }
    public ASTERISK(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.ASTERISK, 0);
    }
    public override get ruleIndex(): number {
        return GenericSqlParser.RULE_selectItem;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterSelectItem) {
             listener.enterSelectItem(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitSelectItem) {
             listener.exitSelectItem(this);
        }
    }
}


/**
 * The FROM clause with its comma-separated relations. Tables that are joined are not listed here
 * one by one; they are inside the relation nodes.
 */
export class FromClauseContext extends antlr.ParserRuleContext {
    public constructor(parent: antlr.ParserRuleContext | null, invokingState: number) {
        super(parent, invokingState);
    }
    public KW_FROM(): antlr.TerminalNode {
        return this.getToken(GenericSqlParser.KW_FROM, 0)!;
    }
    public relation(): RelationContext[];
    public relation(i: number): RelationContext | null;
    public relation(i?: number): RelationContext[] | RelationContext | null {
        if (i === undefined) {
            return this.getRuleContexts(RelationContext);
        }

        return this.getRuleContext(i, RelationContext);
    }
    public override get ruleIndex(): number {
        return GenericSqlParser.RULE_fromClause;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterFromClause) {
             listener.enterFromClause(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitFromClause) {
             listener.exitFromClause(this);
        }
    }
}


/**
 * Base of the two relation forms. Code that walks FROM items should test for JoinRelationContext
 * and SimpleRelationContext.
 */
export class RelationContext extends antlr.ParserRuleContext {
    public constructor(parent: antlr.ParserRuleContext | null, invokingState: number) {
        super(parent, invokingState);
    }
    public override get ruleIndex(): number {
        return GenericSqlParser.RULE_relation;
    }
    public override copyFrom(ctx: RelationContext): void {
        super.copyFrom(ctx);
    }
}
/**
 * One join. Chains nest through _left, so the first table of a long chain is at the deepest left
 * position, and following _left down to a SimpleRelationContext visits the joins from last to
 * first.
 */
export class JoinRelationContext extends RelationContext {
    /**
     * The left operand, set when the join node is created. The right side and the condition follow
     * during parsing and can stay undefined after an error.
     */
    public _left?: RelationContext;
    public _right?: RelationContext;
    public _condition?: ExpressionContext;
    public constructor(ctx: RelationContext) {
        super(ctx.parent, ctx.invokingState);
        super.copyFrom(ctx);
    }
    public joinType(): JoinTypeContext {
        return this.getRuleContext(0, JoinTypeContext)!;
    }
    public KW_JOIN(): antlr.TerminalNode {
        return this.getToken(GenericSqlParser.KW_JOIN, 0)!;
    }
    public KW_ON(): antlr.TerminalNode {
        return this.getToken(GenericSqlParser.KW_ON, 0)!;
    }
    /**
     * The direct relation children: index 0 is the left side and index 1 the right side, the same
     * nodes as the two labels.
     */
    public relation(): RelationContext[];
    public relation(i: number): RelationContext | null;
    public relation(i?: number): RelationContext[] | RelationContext | null {
        if (i === undefined) {
            return this.getRuleContexts(RelationContext);
        }

        return this.getRuleContext(i, RelationContext);
    }
    public expression(): ExpressionContext {
        return this.getRuleContext(0, ExpressionContext)!;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterJoinRelation) {
             listener.enterJoinRelation(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitJoinRelation) {
             listener.exitJoinRelation(this);
        }
    }
}
/**
 * A relation without a join at this level: a table or subquery with its alias one node further
 * down.
 */
export class SimpleRelationContext extends RelationContext {
    public constructor(ctx: RelationContext) {
        super(ctx.parent, ctx.invokingState);
        super.copyFrom(ctx);
    }
    public aliasedRelation(): AliasedRelationContext {
        return this.getRuleContext(0, AliasedRelationContext)!;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterSimpleRelation) {
             listener.enterSimpleRelation(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitSimpleRelation) {
             listener.exitSimpleRelation(this);
        }
    }
}


/**
 * The join kind. For LEFT, RIGHT, FULL and CROSS the accessor of that word is not null; when these
 * four are all null the join is an inner one, whether INNER was written or not.
 */
export class JoinTypeContext extends antlr.ParserRuleContext {
    public constructor(parent: antlr.ParserRuleContext | null, invokingState: number) {
        super(parent, invokingState);
    }
    public KW_INNER(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_INNER, 0);
    }
    public KW_LEFT(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_LEFT, 0);
    }
    public KW_OUTER(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_OUTER, 0);
    }
    public KW_RIGHT(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_RIGHT, 0);
    }
    public KW_FULL(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_FULL, 0);
    }
    public KW_CROSS(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_CROSS, 0);
    }
    public override get ruleIndex(): number {
        return GenericSqlParser.RULE_joinType;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterJoinType) {
             listener.enterJoinType(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitJoinType) {
             listener.exitJoinType(this);
        }
    }
}


/**
 * A table or subquery together with its alias. For name resolution this is the node to register,
 * since it has both the source and the name under which it is visible.
 */
export class AliasedRelationContext extends antlr.ParserRuleContext {
    public constructor(parent: antlr.ParserRuleContext | null, invokingState: number) {
        super(parent, invokingState);
    }
    public relationPrimary(): RelationPrimaryContext {
        return this.getRuleContext(0, RelationPrimaryContext)!;
    }
    /**
     * The alias or null. Without an alias a consumer has to fall back on the table name below
     * relationPrimary.
     */
    public identifier(): IdentifierContext | null {
        return this.getRuleContext(0, IdentifierContext);
    }
    public KW_AS(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_AS, 0);
    }
    public override get ruleIndex(): number {
        return GenericSqlParser.RULE_aliasedRelation;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterAliasedRelation) {
             listener.enterAliasedRelation(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitAliasedRelation) {
             listener.exitAliasedRelation(this);
        }
    }
}


/**
 * Base of the two kinds of FROM source. It carries only the rule number and the copy step.
 */
export class RelationPrimaryContext extends antlr.ParserRuleContext {
    public constructor(parent: antlr.ParserRuleContext | null, invokingState: number) {
        super(parent, invokingState);
    }
    public override get ruleIndex(): number {
        return GenericSqlParser.RULE_relationPrimary;
    }
    public override copyFrom(ctx: RelationPrimaryContext): void {
        super.copyFrom(ctx);
    }
}
/**
 * A subquery in FROM. An alias is not enforced by the grammar, so the alias of the enclosing node
 * can be null here.
 */
export class SubqueryRelationContext extends RelationPrimaryContext {
    public constructor(ctx: RelationPrimaryContext) {
        super(ctx.parent, ctx.invokingState);
        super.copyFrom(ctx);
    }
    public queryStatement(): QueryStatementContext {
        return this.getRuleContext(0, QueryStatementContext)!;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterSubqueryRelation) {
             listener.enterSubqueryRelation(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitSubqueryRelation) {
             listener.exitSubqueryRelation(this);
        }
    }
}
/**
 * A table named in FROM. The name can also be that of a query defined in a WITH clause, which the
 * parser does not resolve.
 */
export class TableNameRelationContext extends RelationPrimaryContext {
    public constructor(ctx: RelationPrimaryContext) {
        super(ctx.parent, ctx.invokingState);
        super.copyFrom(ctx);
    }
    public tableName(): TableNameContext {
        return this.getRuleContext(0, TableNameContext)!;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterTableNameRelation) {
             listener.enterTableNameRelation(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitTableNameRelation) {
             listener.exitTableNameRelation(this);
        }
    }
}


/**
 * The WHERE clause of a SELECT, UPDATE or DELETE; its parent is the statement or block that it
 * filters.
 */
export class WhereClauseContext extends antlr.ParserRuleContext {
    public constructor(parent: antlr.ParserRuleContext | null, invokingState: number) {
        super(parent, invokingState);
    }
    public KW_WHERE(): antlr.TerminalNode {
        return this.getToken(GenericSqlParser.KW_WHERE, 0)!;
    }
    public expression(): ExpressionContext {
        return this.getRuleContext(0, ExpressionContext)!;
    }
    public override get ruleIndex(): number {
        return GenericSqlParser.RULE_whereClause;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterWhereClause) {
             listener.enterWhereClause(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitWhereClause) {
             listener.exitWhereClause(this);
        }
    }
}


/**
 * The GROUP BY clause with its expressions in source order.
 */
export class GroupByClauseContext extends antlr.ParserRuleContext {
    public constructor(parent: antlr.ParserRuleContext | null, invokingState: number) {
        super(parent, invokingState);
    }
    public KW_GROUP(): antlr.TerminalNode {
        return this.getToken(GenericSqlParser.KW_GROUP, 0)!;
    }
    public KW_BY(): antlr.TerminalNode {
        return this.getToken(GenericSqlParser.KW_BY, 0)!;
    }
    public expression(): ExpressionContext[];
    public expression(i: number): ExpressionContext | null;
    public expression(i?: number): ExpressionContext[] | ExpressionContext | null {
        if (i === undefined) {
            return this.getRuleContexts(ExpressionContext);
        }

        return this.getRuleContext(i, ExpressionContext);
    }
    /**
     * Null unless ALL or DISTINCT stands directly after BY.
     */
    public setQuantifier(): SetQuantifierContext | null {
        return this.getRuleContext(0, SetQuantifierContext);
    }
    public override get ruleIndex(): number {
        return GenericSqlParser.RULE_groupByClause;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterGroupByClause) {
             listener.enterGroupByClause(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitGroupByClause) {
             listener.exitGroupByClause(this);
        }
    }
}


/**
 * The HAVING clause. The condition is an ordinary expression node, so aggregate calls appear in it
 * as function calls.
 */
export class HavingClauseContext extends antlr.ParserRuleContext {
    public constructor(parent: antlr.ParserRuleContext | null, invokingState: number) {
        super(parent, invokingState);
    }
    public KW_HAVING(): antlr.TerminalNode {
        return this.getToken(GenericSqlParser.KW_HAVING, 0)!;
    }
    public expression(): ExpressionContext {
        return this.getRuleContext(0, ExpressionContext)!;
    }
    public override get ruleIndex(): number {
        return GenericSqlParser.RULE_havingClause;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterHavingClause) {
             listener.enterHavingClause(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitHavingClause) {
             listener.exitHavingClause(this);
        }
    }
}


/**
 * The ORDER BY clause. The order of the sort items is significant and is the source order.
 */
export class OrderByClauseContext extends antlr.ParserRuleContext {
    public constructor(parent: antlr.ParserRuleContext | null, invokingState: number) {
        super(parent, invokingState);
    }
    public KW_ORDER(): antlr.TerminalNode {
        return this.getToken(GenericSqlParser.KW_ORDER, 0)!;
    }
    public KW_BY(): antlr.TerminalNode {
        return this.getToken(GenericSqlParser.KW_BY, 0)!;
    }
    public sortItem(): SortItemContext[];
    public sortItem(i: number): SortItemContext | null;
    public sortItem(i?: number): SortItemContext[] | SortItemContext | null {
        if (i === undefined) {
            return this.getRuleContexts(SortItemContext);
        }

        return this.getRuleContext(i, SortItemContext);
    }
    public override get ruleIndex(): number {
        return GenericSqlParser.RULE_orderByClause;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterOrderByClause) {
             listener.enterOrderByClause(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitOrderByClause) {
             listener.exitOrderByClause(this);
        }
    }
}


/**
 * One sort key with its optional direction and null placement.
 */
export class SortItemContext extends antlr.ParserRuleContext {
    /**
     * The ASC or DESC token, or unset when neither was written. The value can be null or a
     * substitute token after recovery, so checking the token type is more reliable than checking
     * for presence.
     */
    public _ordering?: Token | null;
    /**
     * The FIRST or LAST token after NULLS, unset when the null placement was left open.
     */
    public _nullOrdering?: Token | null;
    public constructor(parent: antlr.ParserRuleContext | null, invokingState: number) {
        super(parent, invokingState);
    }
    public expression(): ExpressionContext {
        return this.getRuleContext(0, ExpressionContext)!;
    }
    public KW_NULLS(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_NULLS, 0);
    }
    public KW_ASC(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_ASC, 0);
    }
    public KW_DESC(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_DESC, 0);
    }
    public KW_FIRST(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_FIRST, 0);
    }
    public KW_LAST(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_LAST, 0);
    }
    public override get ruleIndex(): number {
        return GenericSqlParser.RULE_sortItem;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterSortItem) {
             listener.enterSortItem(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitSortItem) {
             listener.exitSortItem(this);
        }
    }
}


/**
 * LIMIT with its optional OFFSET. Both are expressions and both are direct children, so the labels
 * are the clear way to tell them apart.
 */
export class LimitClauseContext extends antlr.ParserRuleContext {
    public _limit?: ExpressionContext;
    /**
     * Unset when no OFFSET was written, which a consumer would normally treat as 0.
     */
    public _offset?: ExpressionContext;
    public constructor(parent: antlr.ParserRuleContext | null, invokingState: number) {
        super(parent, invokingState);
    }
    public KW_LIMIT(): antlr.TerminalNode {
        return this.getToken(GenericSqlParser.KW_LIMIT, 0)!;
    }
    public expression(): ExpressionContext[];
    public expression(i: number): ExpressionContext | null;
    public expression(i?: number): ExpressionContext[] | ExpressionContext | null {
        if (i === undefined) {
            return this.getRuleContexts(ExpressionContext);
        }

        return this.getRuleContext(i, ExpressionContext);
    }
    public KW_OFFSET(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_OFFSET, 0);
    }
    public override get ruleIndex(): number {
        return GenericSqlParser.RULE_limitClause;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterLimitClause) {
             listener.enterLimitClause(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitLimitClause) {
             listener.exitLimitClause(this);
        }
    }
}


/**
 * The body of an INSERT: target table, optional column list and source query.
 */
export class InsertStatementContext extends antlr.ParserRuleContext {
    public constructor(parent: antlr.ParserRuleContext | null, invokingState: number) {
        super(parent, invokingState);
    }
    public KW_INSERT(): antlr.TerminalNode {
        return this.getToken(GenericSqlParser.KW_INSERT, 0)!;
    }
    public KW_INTO(): antlr.TerminalNode {
        return this.getToken(GenericSqlParser.KW_INTO, 0)!;
    }
    public tableName(): TableNameContext {
        return this.getRuleContext(0, TableNameContext)!;
    }
    public queryStatement(): QueryStatementContext {
        return this.getRuleContext(0, QueryStatementContext)!;
    }
    /**
     * Null when no columns were named. The number of columns is not compared with the number of
     * select items.
     */
    public columnList(): ColumnListContext | null {
        return this.getRuleContext(0, ColumnListContext);
    }
    public override get ruleIndex(): number {
        return GenericSqlParser.RULE_insertStatement;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterInsertStatement) {
             listener.enterInsertStatement(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitInsertStatement) {
             listener.exitInsertStatement(this);
        }
    }
}


/**
 * Column names in parentheses, used for the targets of an INSERT. The lists in constraints do not
 * use this class; their columns are direct children of the constraint node.
 */
export class ColumnListContext extends antlr.ParserRuleContext {
    public constructor(parent: antlr.ParserRuleContext | null, invokingState: number) {
        super(parent, invokingState);
    }
    public columnRef(): ColumnRefContext[];
    public columnRef(i: number): ColumnRefContext | null;
    public columnRef(i?: number): ColumnRefContext[] | ColumnRefContext | null {
        if (i === undefined) {
            return this.getRuleContexts(ColumnRefContext);
        }

        return this.getRuleContext(i, ColumnRefContext);
    }
    public override get ruleIndex(): number {
        return GenericSqlParser.RULE_columnList;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterColumnList) {
             listener.enterColumnList(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitColumnList) {
             listener.exitColumnList(this);
        }
    }
}


/**
 * The body of an UPDATE. The assignments are in source order, and several assignments to the same
 * column are not rejected.
 */
export class UpdateStatementContext extends antlr.ParserRuleContext {
    public constructor(parent: antlr.ParserRuleContext | null, invokingState: number) {
        super(parent, invokingState);
    }
    public KW_UPDATE(): antlr.TerminalNode {
        return this.getToken(GenericSqlParser.KW_UPDATE, 0)!;
    }
    public tableName(): TableNameContext {
        return this.getRuleContext(0, TableNameContext)!;
    }
    public KW_SET(): antlr.TerminalNode {
        return this.getToken(GenericSqlParser.KW_SET, 0)!;
    }
    public updateAssignment(): UpdateAssignmentContext[];
    public updateAssignment(i: number): UpdateAssignmentContext | null;
    public updateAssignment(i?: number): UpdateAssignmentContext[] | UpdateAssignmentContext | null {
        if (i === undefined) {
            return this.getRuleContexts(UpdateAssignmentContext);
        }

        return this.getRuleContext(i, UpdateAssignmentContext);
    }
    /**
     * Null for an UPDATE that touches all rows.
     */
    public whereClause(): WhereClauseContext | null {
        return this.getRuleContext(0, WhereClauseContext);
    }
    public override get ruleIndex(): number {
        return GenericSqlParser.RULE_updateStatement;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterUpdateStatement) {
             listener.enterUpdateStatement(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitUpdateStatement) {
             listener.exitUpdateStatement(this);
        }
    }
}


/**
 * One assignment of an UPDATE. The columnRef is the target; columns read on the right side are
 * found inside the expression.
 */
export class UpdateAssignmentContext extends antlr.ParserRuleContext {
    public constructor(parent: antlr.ParserRuleContext | null, invokingState: number) {
        super(parent, invokingState);
    }
    public columnRef(): ColumnRefContext {
        return this.getRuleContext(0, ColumnRefContext)!;
    }
    /**
     * The assignment sign. A further '=' in the value belongs to a comparison node below the
     * expression and is not returned here.
     */
    public EQ(): antlr.TerminalNode {
        return this.getToken(GenericSqlParser.EQ, 0)!;
    }
    public expression(): ExpressionContext {
        return this.getRuleContext(0, ExpressionContext)!;
    }
    public override get ruleIndex(): number {
        return GenericSqlParser.RULE_updateAssignment;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterUpdateAssignment) {
             listener.enterUpdateAssignment(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitUpdateAssignment) {
             listener.exitUpdateAssignment(this);
        }
    }
}


/**
 * The body of a DELETE; a null whereClause() means that no condition was given.
 */
export class DeleteStatementContext extends antlr.ParserRuleContext {
    public constructor(parent: antlr.ParserRuleContext | null, invokingState: number) {
        super(parent, invokingState);
    }
    public KW_DELETE(): antlr.TerminalNode {
        return this.getToken(GenericSqlParser.KW_DELETE, 0)!;
    }
    public KW_FROM(): antlr.TerminalNode {
        return this.getToken(GenericSqlParser.KW_FROM, 0)!;
    }
    public tableName(): TableNameContext {
        return this.getRuleContext(0, TableNameContext)!;
    }
    public whereClause(): WhereClauseContext | null {
        return this.getRuleContext(0, WhereClauseContext);
    }
    public override get ruleIndex(): number {
        return GenericSqlParser.RULE_deleteStatement;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterDeleteStatement) {
             listener.enterDeleteStatement(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitDeleteStatement) {
             listener.exitDeleteStatement(this);
        }
    }
}


/**
 * The body of a CREATE TABLE. KW_IF, KW_NOT and KW_EXISTS are set together or not at all on a node
 * without errors, so testing one of them is enough.
 */
export class CreateTableStatementContext extends antlr.ParserRuleContext {
    public constructor(parent: antlr.ParserRuleContext | null, invokingState: number) {
        super(parent, invokingState);
    }
    public KW_CREATE(): antlr.TerminalNode {
        return this.getToken(GenericSqlParser.KW_CREATE, 0)!;
    }
    public KW_TABLE(): antlr.TerminalNode {
        return this.getToken(GenericSqlParser.KW_TABLE, 0)!;
    }
    public tableNameCreate(): TableNameCreateContext {
        return this.getRuleContext(0, TableNameCreateContext)!;
    }
    /**
     * Columns and constraints in one list, in source order. A consumer that wants only the columns
     * has to filter by columnDefinition() not being null.
     */
    public tableElement(): TableElementContext[];
    public tableElement(i: number): TableElementContext | null;
    public tableElement(i?: number): TableElementContext[] | TableElementContext | null {
        if (i === undefined) {
            return this.getRuleContexts(TableElementContext);
        }

        return this.getRuleContext(i, TableElementContext);
    }
    public KW_IF(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_IF, 0);
    }
    public KW_NOT(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_NOT, 0);
    }
    public KW_EXISTS(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_EXISTS, 0);
    }
    public KW_WITH(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_WITH, 0);
    }
    /**
     * The properties after WITH, or null. KW_WITH() is set exactly when this is, unless the list
     * failed to parse.
     */
    public properties(): PropertiesContext | null {
        return this.getRuleContext(0, PropertiesContext);
    }
    public override get ruleIndex(): number {
        return GenericSqlParser.RULE_createTableStatement;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterCreateTableStatement) {
             listener.enterCreateTableStatement(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitCreateTableStatement) {
             listener.exitCreateTableStatement(this);
        }
    }
}


/**
 * One entry of a table definition; one of its two accessors is not null on a valid node.
 */
export class TableElementContext extends antlr.ParserRuleContext {
    public constructor(parent: antlr.ParserRuleContext | null, invokingState: number) {
        super(parent, invokingState);
    }
    public columnDefinition(): ColumnDefinitionContext | null {
        return this.getRuleContext(0, ColumnDefinitionContext);
    }
    public tableConstraint(): TableConstraintContext | null {
        return this.getRuleContext(0, TableConstraintContext);
    }
    public override get ruleIndex(): number {
        return GenericSqlParser.RULE_tableElement;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterTableElement) {
             listener.enterTableElement(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitTableElement) {
             listener.exitTableElement(this);
        }
    }
}


/**
 * A column definition in CREATE TABLE or in ALTER TABLE ADD COLUMN.
 */
export class ColumnDefinitionContext extends antlr.ParserRuleContext {
    public constructor(parent: antlr.ParserRuleContext | null, invokingState: number) {
        super(parent, invokingState);
    }
    public columnRef(): ColumnRefContext {
        return this.getRuleContext(0, ColumnRefContext)!;
    }
    public dataType(): DataTypeContext {
        return this.getRuleContext(0, DataTypeContext)!;
    }
    /**
     * Together with KW_NULL this means that the column is not nullable. A NOT inside the default
     * expression is not returned, as it is not a direct child.
     */
    public KW_NOT(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_NOT, 0);
    }
    public KW_NULL(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_NULL, 0);
    }
    public KW_DEFAULT(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_DEFAULT, 0);
    }
    /**
     * The default value, or null without DEFAULT. It is the only direct expression child, so no
     * label is needed.
     */
    public expression(): ExpressionContext | null {
        return this.getRuleContext(0, ExpressionContext);
    }
    /**
     * Set for the column form of the primary key. A complete search for the key also has to look
     * at the table constraints.
     */
    public KW_PRIMARY(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_PRIMARY, 0);
    }
    public KW_KEY(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_KEY, 0);
    }
    public override get ruleIndex(): number {
        return GenericSqlParser.RULE_columnDefinition;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterColumnDefinition) {
             listener.enterColumnDefinition(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitColumnDefinition) {
             listener.exitColumnDefinition(this);
        }
    }
}


/**
 * A table constraint in one of four forms: KW_PRIMARY, KW_UNIQUE, KW_CHECK or KW_FOREIGN is not
 * null for the form in question. KW_KEY is set for both primary and foreign keys and so does not
 * identify the form.
 */
export class TableConstraintContext extends antlr.ParserRuleContext {
    public constructor(parent: antlr.ParserRuleContext | null, invokingState: number) {
        super(parent, invokingState);
    }
    public KW_PRIMARY(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_PRIMARY, 0);
    }
    public KW_KEY(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_KEY, 0);
    }
    public columnRef(): ColumnRefContext[];
    public columnRef(i: number): ColumnRefContext | null;
    /**
     * For a foreign key this list mixes both sides: FOREIGN KEY (a, b) REFERENCES t (x, y) returns
     * a, b, x, y. To split it, compare positions with the KW_REFERENCES token; halving the list is
     * only right when both sides have the same length.
     */
    public columnRef(i?: number): ColumnRefContext[] | ColumnRefContext | null {
        if (i === undefined) {
            return this.getRuleContexts(ColumnRefContext);
        }

        return this.getRuleContext(i, ColumnRefContext);
    }
    public KW_UNIQUE(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_UNIQUE, 0);
    }
    public KW_CHECK(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_CHECK, 0);
    }
    public expression(): ExpressionContext | null {
        return this.getRuleContext(0, ExpressionContext);
    }
    public KW_FOREIGN(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_FOREIGN, 0);
    }
    public KW_REFERENCES(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_REFERENCES, 0);
    }
    /**
     * The referenced table of a foreign key, null for the other three forms. The table that owns
     * the constraint is named on the CREATE TABLE node.
     */
    public tableName(): TableNameContext | null {
        return this.getRuleContext(0, TableNameContext);
    }
    public KW_CONSTRAINT(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_CONSTRAINT, 0);
    }
    /**
     * The name given after CONSTRAINT, or null for an unnamed constraint.
     */
    public identifier(): IdentifierContext | null {
        return this.getRuleContext(0, IdentifierContext);
    }
    public override get ruleIndex(): number {
        return GenericSqlParser.RULE_tableConstraint;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterTableConstraint) {
             listener.enterTableConstraint(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitTableConstraint) {
             listener.exitTableConstraint(this);
        }
    }
}


/**
 * The body of an ALTER TABLE with one action. KW_ADD marks adding a column, KW_RENAME renaming,
 * KW_SET a new default; KW_DROP with KW_DEFAULT drops a default, and KW_DROP without it drops a
 * column.
 */
export class AlterTableStatementContext extends antlr.ParserRuleContext {
    public constructor(parent: antlr.ParserRuleContext | null, invokingState: number) {
        super(parent, invokingState);
    }
    public KW_ALTER(): antlr.TerminalNode[];
    public KW_ALTER(i: number): antlr.TerminalNode | null;
    /**
     * A list, because changing a default uses the word twice, as in ALTER TABLE t ALTER COLUMN a
     * DROP DEFAULT. Index 0 is the one that starts the statement.
     */
    public KW_ALTER(i?: number): antlr.TerminalNode | null | antlr.TerminalNode[] {
    	if (i === undefined) {
    		return this.getTokens(GenericSqlParser.KW_ALTER);
    	} else {
    		return this.getToken(GenericSqlParser.KW_ALTER, i);
    	}
    }
    public KW_TABLE(): antlr.TerminalNode {
        return this.getToken(GenericSqlParser.KW_TABLE, 0)!;
    }
    public tableName(): TableNameContext {
        return this.getRuleContext(0, TableNameContext)!;
    }
    public KW_ADD(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_ADD, 0);
    }
    public KW_COLUMN(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_COLUMN, 0);
    }
    public columnDefinition(): ColumnDefinitionContext | null {
        return this.getRuleContext(0, ColumnDefinitionContext);
    }
    public KW_DROP(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_DROP, 0);
    }
    /**
     * The column being dropped or changed. For an added column it is null, since that name is
     * inside the column definition.
     */
    public columnRef(): ColumnRefContext | null {
        return this.getRuleContext(0, ColumnRefContext);
    }
    public KW_RENAME(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_RENAME, 0);
    }
    public KW_TO(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_TO, 0);
    }
    /**
     * The new name in RENAME TO, whereas tableName() is the existing name.
     */
    public tableNameCreate(): TableNameCreateContext | null {
        return this.getRuleContext(0, TableNameCreateContext);
    }
    public KW_SET(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_SET, 0);
    }
    /**
     * Set for the two default actions only. A DEFAULT in an added column is a child of the column
     * definition and is not found here.
     */
    public KW_DEFAULT(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_DEFAULT, 0);
    }
    public expression(): ExpressionContext | null {
        return this.getRuleContext(0, ExpressionContext);
    }
    public KW_IF(): antlr.TerminalNode[];
    public KW_IF(i: number): antlr.TerminalNode | null;
    /**
     * Can hold two tokens, one after TABLE and one after COLUMN, as in ALTER TABLE IF EXISTS t
     * DROP COLUMN IF EXISTS a. When only one is present its position relative to the table name
     * shows which condition it is.
     */
    public KW_IF(i?: number): antlr.TerminalNode | null | antlr.TerminalNode[] {
    	if (i === undefined) {
    		return this.getTokens(GenericSqlParser.KW_IF);
    	} else {
    		return this.getToken(GenericSqlParser.KW_IF, i);
    	}
    }
    public KW_EXISTS(): antlr.TerminalNode[];
    public KW_EXISTS(i: number): antlr.TerminalNode | null;
    public KW_EXISTS(i?: number): antlr.TerminalNode | null | antlr.TerminalNode[] {
    	if (i === undefined) {
    		return this.getTokens(GenericSqlParser.KW_EXISTS);
    	} else {
    		return this.getToken(GenericSqlParser.KW_EXISTS, i);
    	}
    }
    /**
     * Single, unlike KW_IF and KW_EXISTS, because NOT occurs only in ADD COLUMN IF NOT EXISTS.
     */
    public KW_NOT(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_NOT, 0);
    }
    public override get ruleIndex(): number {
        return GenericSqlParser.RULE_alterTableStatement;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterAlterTableStatement) {
             listener.enterAlterTableStatement(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitAlterTableStatement) {
             listener.exitAlterTableStatement(this);
        }
    }
}


/**
 * The body of a DROP TABLE. KW_IF and KW_EXISTS are set together when the statement tolerates a
 * missing table.
 */
export class DropTableStatementContext extends antlr.ParserRuleContext {
    public constructor(parent: antlr.ParserRuleContext | null, invokingState: number) {
        super(parent, invokingState);
    }
    public KW_DROP(): antlr.TerminalNode {
        return this.getToken(GenericSqlParser.KW_DROP, 0)!;
    }
    public KW_TABLE(): antlr.TerminalNode {
        return this.getToken(GenericSqlParser.KW_TABLE, 0)!;
    }
    public tableName(): TableNameContext {
        return this.getRuleContext(0, TableNameContext)!;
    }
    public KW_IF(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_IF, 0);
    }
    public KW_EXISTS(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_EXISTS, 0);
    }
    public override get ruleIndex(): number {
        return GenericSqlParser.RULE_dropTableStatement;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterDropTableStatement) {
             listener.enterDropTableStatement(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitDropTableStatement) {
             listener.exitDropTableStatement(this);
        }
    }
}


/**
 * A complete expression. A plain column a lies several levels down: PredicatedContext,
 * PredicatedExpressionContext, ValueExpressionDefaultContext, ColumnReferenceContext and then the
 * name, so helpers that unwrap simple cases have to step through nodes with a single child.
 */
export class ExpressionContext extends antlr.ParserRuleContext {
    public constructor(parent: antlr.ParserRuleContext | null, invokingState: number) {
        super(parent, invokingState);
    }
    public booleanExpression(): BooleanExpressionContext {
        return this.getRuleContext(0, BooleanExpressionContext)!;
    }
    public override get ruleIndex(): number {
        return GenericSqlParser.RULE_expression;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterExpression) {
             listener.enterExpression(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitExpression) {
             listener.exitExpression(this);
        }
    }
}


/**
 * Base of the four logical forms: AND, OR, NOT and a plain predicate.
 */
export class BooleanExpressionContext extends antlr.ParserRuleContext {
    public constructor(parent: antlr.ParserRuleContext | null, invokingState: number) {
        super(parent, invokingState);
    }
    public override get ruleIndex(): number {
        return GenericSqlParser.RULE_booleanExpression;
    }
    public override copyFrom(ctx: BooleanExpressionContext): void {
        super.copyFrom(ctx);
    }
}
/**
 * A logical AND of two operands. Longer chains nest through _left.
 */
export class AndExpressionContext extends BooleanExpressionContext {
    public _left?: BooleanExpressionContext;
    public _right?: BooleanExpressionContext;
    public constructor(ctx: BooleanExpressionContext) {
        super(ctx.parent, ctx.invokingState);
        super.copyFrom(ctx);
    }
    public KW_AND(): antlr.TerminalNode {
        return this.getToken(GenericSqlParser.KW_AND, 0)!;
    }
    /**
     * Index 0 is the left operand and index 1 the right one. The operator loop adds the left side
     * as first child when it builds the node.
     */
    public booleanExpression(): BooleanExpressionContext[];
    public booleanExpression(i: number): BooleanExpressionContext | null;
    public booleanExpression(i?: number): BooleanExpressionContext[] | BooleanExpressionContext | null {
        if (i === undefined) {
            return this.getRuleContexts(BooleanExpressionContext);
        }

        return this.getRuleContext(i, BooleanExpressionContext);
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterAndExpression) {
             listener.enterAndExpression(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitAndExpression) {
             listener.exitAndExpression(this);
        }
    }
}
/**
 * A logical NOT in front of a condition. NOT IN, NOT LIKE and NOT BETWEEN are not represented by
 * it; there the NOT token is on the predicate node.
 */
export class NotExpressionContext extends BooleanExpressionContext {
    public constructor(ctx: BooleanExpressionContext) {
        super(ctx.parent, ctx.invokingState);
        super.copyFrom(ctx);
    }
    public KW_NOT(): antlr.TerminalNode {
        return this.getToken(GenericSqlParser.KW_NOT, 0)!;
    }
    public booleanExpression(): BooleanExpressionContext {
        return this.getRuleContext(0, BooleanExpressionContext)!;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterNotExpression) {
             listener.enterNotExpression(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitNotExpression) {
             listener.exitNotExpression(this);
        }
    }
}
/**
 * A logical OR. An AND among its operands needs no parentheses in the source, because AND binds
 * more tightly and has already been grouped below.
 */
export class OrExpressionContext extends BooleanExpressionContext {
    public _left?: BooleanExpressionContext;
    public _right?: BooleanExpressionContext;
    public constructor(ctx: BooleanExpressionContext) {
        super(ctx.parent, ctx.invokingState);
        super.copyFrom(ctx);
    }
    public KW_OR(): antlr.TerminalNode {
        return this.getToken(GenericSqlParser.KW_OR, 0)!;
    }
    public booleanExpression(): BooleanExpressionContext[];
    public booleanExpression(i: number): BooleanExpressionContext | null;
    public booleanExpression(i?: number): BooleanExpressionContext[] | BooleanExpressionContext | null {
        if (i === undefined) {
            return this.getRuleContexts(BooleanExpressionContext);
        }

        return this.getRuleContext(i, BooleanExpressionContext);
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterOrExpression) {
             listener.enterOrExpression(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitOrExpression) {
             listener.exitOrExpression(this);
        }
    }
}
/**
 * A condition without a logical operator at this level. It may be just a value, since the grammar
 * does not check that the value is a truth value.
 */
export class PredicatedContext extends BooleanExpressionContext {
    public constructor(ctx: BooleanExpressionContext) {
        super(ctx.parent, ctx.invokingState);
        super.copyFrom(ctx);
    }
    public predicatedExpression(): PredicatedExpressionContext {
        return this.getRuleContext(0, PredicatedExpressionContext)!;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterPredicated) {
             listener.enterPredicated(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitPredicated) {
             listener.exitPredicated(this);
        }
    }
}


/**
 * A value with an optional predicate; the value is the left operand of that predicate.
 */
export class PredicatedExpressionContext extends antlr.ParserRuleContext {
    public constructor(parent: antlr.ParserRuleContext | null, invokingState: number) {
        super(parent, invokingState);
    }
    public valueExpression(): ValueExpressionContext {
        return this.getRuleContext(0, ValueExpressionContext)!;
    }
    /**
     * Null when the value stands alone. Otherwise its class shows the kind of test.
     */
    public predicate(): PredicateContext | null {
        return this.getRuleContext(0, PredicateContext);
    }
    public override get ruleIndex(): number {
        return GenericSqlParser.RULE_predicatedExpression;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterPredicatedExpression) {
             listener.enterPredicatedExpression(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitPredicatedExpression) {
             listener.exitPredicatedExpression(this);
        }
    }
}


/**
 * Base of the seven predicate kinds. None of them contains the left operand, so a listener has to
 * fetch it from the parent node.
 */
export class PredicateContext extends antlr.ParserRuleContext {
    public constructor(parent: antlr.ParserRuleContext | null, invokingState: number) {
        super(parent, invokingState);
    }
    public override get ruleIndex(): number {
        return GenericSqlParser.RULE_predicate;
    }
    public override copyFrom(ctx: PredicateContext): void {
        super.copyFrom(ctx);
    }
}
/**
 * IS DISTINCT FROM or, with KW_NOT set, IS NOT DISTINCT FROM. The right operand is in _right.
 */
export class DistinctFromPredicateContext extends PredicateContext {
    public _right?: ValueExpressionContext;
    public constructor(ctx: PredicateContext) {
        super(ctx.parent, ctx.invokingState);
        super.copyFrom(ctx);
    }
    public KW_IS(): antlr.TerminalNode {
        return this.getToken(GenericSqlParser.KW_IS, 0)!;
    }
    public KW_DISTINCT(): antlr.TerminalNode {
        return this.getToken(GenericSqlParser.KW_DISTINCT, 0)!;
    }
    public KW_FROM(): antlr.TerminalNode {
        return this.getToken(GenericSqlParser.KW_FROM, 0)!;
    }
    public valueExpression(): ValueExpressionContext {
        return this.getRuleContext(0, ValueExpressionContext)!;
    }
    public KW_NOT(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_NOT, 0);
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterDistinctFromPredicate) {
             listener.enterDistinctFromPredicate(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitDistinctFromPredicate) {
             listener.exitDistinctFromPredicate(this);
        }
    }
}
/**
 * A range test. KW_AND is the word between the bounds and has no connection with
 * AndExpressionContext.
 */
export class BetweenPredicateContext extends PredicateContext {
    /**
     * The bounds keep the order of the source. Whether the lower one is really smaller is not
     * checked.
     */
    public _lower?: ValueExpressionContext;
    public _upper?: ValueExpressionContext;
    public constructor(ctx: PredicateContext) {
        super(ctx.parent, ctx.invokingState);
        super.copyFrom(ctx);
    }
    public KW_BETWEEN(): antlr.TerminalNode {
        return this.getToken(GenericSqlParser.KW_BETWEEN, 0)!;
    }
    public KW_AND(): antlr.TerminalNode {
        return this.getToken(GenericSqlParser.KW_AND, 0)!;
    }
    public valueExpression(): ValueExpressionContext[];
    public valueExpression(i: number): ValueExpressionContext | null;
    public valueExpression(i?: number): ValueExpressionContext[] | ValueExpressionContext | null {
        if (i === undefined) {
            return this.getRuleContexts(ValueExpressionContext);
        }

        return this.getRuleContext(i, ValueExpressionContext);
    }
    public KW_NOT(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_NOT, 0);
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterBetweenPredicate) {
             listener.enterBetweenPredicate(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitBetweenPredicate) {
             listener.exitBetweenPredicate(this);
        }
    }
}
/**
 * A LIKE test with optional escape value.
 */
export class LikePredicateContext extends PredicateContext {
    public _pattern?: ValueExpressionContext;
    /**
     * Unset without ESCAPE. The pattern is valueExpression(0) and the escape valueExpression(1),
     * where that exists.
     */
    public _escape?: ValueExpressionContext;
    public constructor(ctx: PredicateContext) {
        super(ctx.parent, ctx.invokingState);
        super.copyFrom(ctx);
    }
    public KW_LIKE(): antlr.TerminalNode {
        return this.getToken(GenericSqlParser.KW_LIKE, 0)!;
    }
    public valueExpression(): ValueExpressionContext[];
    public valueExpression(i: number): ValueExpressionContext | null;
    public valueExpression(i?: number): ValueExpressionContext[] | ValueExpressionContext | null {
        if (i === undefined) {
            return this.getRuleContexts(ValueExpressionContext);
        }

        return this.getRuleContext(i, ValueExpressionContext);
    }
    public KW_NOT(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_NOT, 0);
    }
    public KW_ESCAPE(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_ESCAPE, 0);
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterLikePredicate) {
             listener.enterLikePredicate(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitLikePredicate) {
             listener.exitLikePredicate(this);
        }
    }
}
/**
 * IN with a list of expressions, which are the direct children; the tested value is not among
 * them.
 */
export class InPredicateContext extends PredicateContext {
    public constructor(ctx: PredicateContext) {
        super(ctx.parent, ctx.invokingState);
        super.copyFrom(ctx);
    }
    public KW_IN(): antlr.TerminalNode {
        return this.getToken(GenericSqlParser.KW_IN, 0)!;
    }
    public expression(): ExpressionContext[];
    public expression(i: number): ExpressionContext | null;
    public expression(i?: number): ExpressionContext[] | ExpressionContext | null {
        if (i === undefined) {
            return this.getRuleContexts(ExpressionContext);
        }

        return this.getRuleContext(i, ExpressionContext);
    }
    public KW_NOT(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_NOT, 0);
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterInPredicate) {
             listener.enterInPredicate(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitInPredicate) {
             listener.exitInPredicate(this);
        }
    }
}
/**
 * IN with a subquery. It is kept apart from the list form so that consumers need not inspect the
 * contents of the parentheses.
 */
export class InSubqueryPredicateContext extends PredicateContext {
    public constructor(ctx: PredicateContext) {
        super(ctx.parent, ctx.invokingState);
        super.copyFrom(ctx);
    }
    public KW_IN(): antlr.TerminalNode {
        return this.getToken(GenericSqlParser.KW_IN, 0)!;
    }
    public queryStatement(): QueryStatementContext {
        return this.getRuleContext(0, QueryStatementContext)!;
    }
    public KW_NOT(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_NOT, 0);
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterInSubqueryPredicate) {
             listener.enterInSubqueryPredicate(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitInSubqueryPredicate) {
             listener.exitInSubqueryPredicate(this);
        }
    }
}
/**
 * IS NULL or, with KW_NOT set, IS NOT NULL. It has no operands of its own.
 */
export class NullPredicateContext extends PredicateContext {
    public constructor(ctx: PredicateContext) {
        super(ctx.parent, ctx.invokingState);
        super.copyFrom(ctx);
    }
    public KW_IS(): antlr.TerminalNode {
        return this.getToken(GenericSqlParser.KW_IS, 0)!;
    }
    public KW_NULL(): antlr.TerminalNode {
        return this.getToken(GenericSqlParser.KW_NULL, 0)!;
    }
    public KW_NOT(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_NOT, 0);
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterNullPredicate) {
             listener.enterNullPredicate(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitNullPredicate) {
             listener.exitNullPredicate(this);
        }
    }
}
/**
 * A comparison with one of the six operators. The right operand is stored here and the left one on
 * the parent.
 */
export class ComparisonPredicateContext extends PredicateContext {
    public _right?: ValueExpressionContext;
    public constructor(ctx: PredicateContext) {
        super(ctx.parent, ctx.invokingState);
        super.copyFrom(ctx);
    }
    public comparisonOperator(): ComparisonOperatorContext {
        return this.getRuleContext(0, ComparisonOperatorContext)!;
    }
    public valueExpression(): ValueExpressionContext {
        return this.getRuleContext(0, ValueExpressionContext)!;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterComparisonPredicate) {
             listener.enterComparisonPredicate(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitComparisonPredicate) {
             listener.exitComparisonPredicate(this);
        }
    }
}


/**
 * The operator of a comparison. One of the six accessors is not null; the token's type gives the
 * same answer with a single lookup.
 */
export class ComparisonOperatorContext extends antlr.ParserRuleContext {
    public constructor(parent: antlr.ParserRuleContext | null, invokingState: number) {
        super(parent, invokingState);
    }
    public EQ(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.EQ, 0);
    }
    /**
     * NEQ covers the unequal sign in whatever spelling the token had, so printing the original
     * form needs the token text.
     */
    public NEQ(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.NEQ, 0);
    }
    public LT(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.LT, 0);
    }
    public LTE(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.LTE, 0);
    }
    public GT(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.GT, 0);
    }
    public GTE(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.GTE, 0);
    }
    public override get ruleIndex(): number {
        return GenericSqlParser.RULE_comparisonOperator;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterComparisonOperator) {
             listener.enterComparisonOperator(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitComparisonOperator) {
             listener.exitComparisonOperator(this);
        }
    }
}


/**
 * Base of the four value forms: binary arithmetic, concatenation, signed value and plain operand.
 */
export class ValueExpressionContext extends antlr.ParserRuleContext {
    public constructor(parent: antlr.ParserRuleContext | null, invokingState: number) {
        super(parent, invokingState);
    }
    public override get ruleIndex(): number {
        return GenericSqlParser.RULE_valueExpression;
    }
    public override copyFrom(ctx: ValueExpressionContext): void {
        super.copyFrom(ctx);
    }
}
/**
 * A binary arithmetic operation, shared by *, /, % and by + and -. The nesting of the nodes
 * already reflects precedence, so an evaluator can work from the operands upwards without
 * comparing levels.
 */
export class ArithmeticBinaryContext extends ValueExpressionContext {
    public _left?: ValueExpressionContext;
    /**
     * The operator token. Reading it is simpler than testing the five operator accessors one after
     * another.
     */
    public _operator?: Token | null;
    public _right?: ValueExpressionContext;
    public constructor(ctx: ValueExpressionContext) {
        super(ctx.parent, ctx.invokingState);
        super.copyFrom(ctx);
    }
    public valueExpression(): ValueExpressionContext[];
    public valueExpression(i: number): ValueExpressionContext | null;
    public valueExpression(i?: number): ValueExpressionContext[] | ValueExpressionContext | null {
        if (i === undefined) {
            return this.getRuleContexts(ValueExpressionContext);
        }

        return this.getRuleContext(i, ValueExpressionContext);
    }
    public ASTERISK(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.ASTERISK, 0);
    }
    public SLASH(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.SLASH, 0);
    }
    public PERCENT(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.PERCENT, 0);
    }
    public PLUS(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.PLUS, 0);
    }
    public MINUS(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.MINUS, 0);
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterArithmeticBinary) {
             listener.enterArithmeticBinary(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitArithmeticBinary) {
             listener.exitArithmeticBinary(this);
        }
    }
}
/**
 * A concatenation with ||. It has no operator label because only this one operator is possible.
 */
export class ConcatenationContext extends ValueExpressionContext {
    public _left?: ValueExpressionContext;
    public _right?: ValueExpressionContext;
    public constructor(ctx: ValueExpressionContext) {
        super(ctx.parent, ctx.invokingState);
        super.copyFrom(ctx);
    }
    public CONCAT(): antlr.TerminalNode {
        return this.getToken(GenericSqlParser.CONCAT, 0)!;
    }
    public valueExpression(): ValueExpressionContext[];
    public valueExpression(i: number): ValueExpressionContext | null;
    public valueExpression(i?: number): ValueExpressionContext[] | ValueExpressionContext | null {
        if (i === undefined) {
            return this.getRuleContexts(ValueExpressionContext);
        }

        return this.getRuleContext(i, ValueExpressionContext);
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterConcatenation) {
             listener.enterConcatenation(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitConcatenation) {
             listener.exitConcatenation(this);
        }
    }
}
/**
 * An operand without sign or operator; it only passes on to the primary expression.
 */
export class ValueExpressionDefaultContext extends ValueExpressionContext {
    public constructor(ctx: ValueExpressionContext) {
        super(ctx.parent, ctx.invokingState);
        super.copyFrom(ctx);
    }
    public primaryExpression(): PrimaryExpressionContext {
        return this.getRuleContext(0, PrimaryExpressionContext)!;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterValueExpressionDefault) {
             listener.enterValueExpressionDefault(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitValueExpressionDefault) {
             listener.exitValueExpressionDefault(this);
        }
    }
}
/**
 * A value with a leading + or -. The operand can be another signed value, and it is a single child
 * since no binary operator can be part of it without parentheses.
 */
export class ArithmeticUnaryContext extends ValueExpressionContext {
    public _operator?: Token | null;
    public constructor(ctx: ValueExpressionContext) {
        super(ctx.parent, ctx.invokingState);
        super.copyFrom(ctx);
    }
    public valueExpression(): ValueExpressionContext {
        return this.getRuleContext(0, ValueExpressionContext)!;
    }
    public PLUS(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.PLUS, 0);
    }
    public MINUS(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.MINUS, 0);
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterArithmeticUnary) {
             listener.enterArithmeticUnary(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitArithmeticUnary) {
             listener.exitArithmeticUnary(this);
        }
    }
}


/**
 * Base of the eleven operand kinds. An instance of exactly this class in the tree means that no
 * alternative could be recognised.
 */
export class PrimaryExpressionContext extends antlr.ParserRuleContext {
    public constructor(parent: antlr.ParserRuleContext | null, invokingState: number) {
        super(parent, invokingState);
    }
    public override get ruleIndex(): number {
        return GenericSqlParser.RULE_primaryExpression;
    }
    public override copyFrom(ctx: PrimaryExpressionContext): void {
        super.copyFrom(ctx);
    }
}
/**
 * CASE with an operand. The conditions of the branches are values to compare with that operand.
 */
export class SimpleCaseExpressionContext extends PrimaryExpressionContext {
    public constructor(ctx: PrimaryExpressionContext) {
        super(ctx.parent, ctx.invokingState);
        super.copyFrom(ctx);
    }
    public KW_CASE(): antlr.TerminalNode {
        return this.getToken(GenericSqlParser.KW_CASE, 0)!;
    }
    public expression(): ExpressionContext[];
    public expression(i: number): ExpressionContext | null;
    /**
     * Contains the operand at index 0 and, if ELSE was written, its value at index 1. The
     * expressions of the branches are inside the WhenClauseContext children and are not listed.
     */
    public expression(i?: number): ExpressionContext[] | ExpressionContext | null {
        if (i === undefined) {
            return this.getRuleContexts(ExpressionContext);
        }

        return this.getRuleContext(i, ExpressionContext);
    }
    public KW_END(): antlr.TerminalNode {
        return this.getToken(GenericSqlParser.KW_END, 0)!;
    }
    public whenClause(): WhenClauseContext[];
    public whenClause(i: number): WhenClauseContext | null;
    public whenClause(i?: number): WhenClauseContext[] | WhenClauseContext | null {
        if (i === undefined) {
            return this.getRuleContexts(WhenClauseContext);
        }

        return this.getRuleContext(i, WhenClauseContext);
    }
    public KW_ELSE(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_ELSE, 0);
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterSimpleCaseExpression) {
             listener.enterSimpleCaseExpression(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitSimpleCaseExpression) {
             listener.exitSimpleCaseExpression(this);
        }
    }
}
/**
 * An expression in parentheses. It has no influence beyond grouping, so consumers may unwrap it.
 */
export class ParenthesizedExpressionContext extends PrimaryExpressionContext {
    public constructor(ctx: PrimaryExpressionContext) {
        super(ctx.parent, ctx.invokingState);
        super.copyFrom(ctx);
    }
    public expression(): ExpressionContext {
        return this.getRuleContext(0, ExpressionContext)!;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterParenthesizedExpression) {
             listener.enterParenthesizedExpression(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitParenthesizedExpression) {
             listener.exitParenthesizedExpression(this);
        }
    }
}
/**
 * An EXISTS test. A preceding NOT appears as a NotExpressionContext further up, since the grammar
 * has no NOT EXISTS form at this level.
 */
export class ExistsExpressionContext extends PrimaryExpressionContext {
    public constructor(ctx: PrimaryExpressionContext) {
        super(ctx.parent, ctx.invokingState);
        super.copyFrom(ctx);
    }
    public KW_EXISTS(): antlr.TerminalNode {
        return this.getToken(GenericSqlParser.KW_EXISTS, 0)!;
    }
    public queryStatement(): QueryStatementContext {
        return this.getRuleContext(0, QueryStatementContext)!;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterExistsExpression) {
             listener.enterExistsExpression(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitExistsExpression) {
             listener.exitExistsExpression(this);
        }
    }
}
/**
 * CASE without an operand; each branch carries its own condition.
 */
export class SearchedCaseExpressionContext extends PrimaryExpressionContext {
    public constructor(ctx: PrimaryExpressionContext) {
        super(ctx.parent, ctx.invokingState);
        super.copyFrom(ctx);
    }
    public KW_CASE(): antlr.TerminalNode {
        return this.getToken(GenericSqlParser.KW_CASE, 0)!;
    }
    public KW_END(): antlr.TerminalNode {
        return this.getToken(GenericSqlParser.KW_END, 0)!;
    }
    public whenClause(): WhenClauseContext[];
    public whenClause(i: number): WhenClauseContext | null;
    public whenClause(i?: number): WhenClauseContext[] | WhenClauseContext | null {
        if (i === undefined) {
            return this.getRuleContexts(WhenClauseContext);
        }

        return this.getRuleContext(i, WhenClauseContext);
    }
    public KW_ELSE(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_ELSE, 0);
    }
    /**
     * The ELSE value or null. In this form there is no operand, so the only direct expression
     * child is the one after ELSE.
     */
    public expression(): ExpressionContext | null {
        return this.getRuleContext(0, ExpressionContext);
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterSearchedCaseExpression) {
             listener.enterSearchedCaseExpression(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitSearchedCaseExpression) {
             listener.exitSearchedCaseExpression(this);
        }
    }
}
/**
 * A subquery used as a value. That it returns a single row and column is not something the parser
 * can check.
 */
export class SubqueryExpressionDefaultContext extends PrimaryExpressionContext {
    public constructor(ctx: PrimaryExpressionContext) {
        super(ctx.parent, ctx.invokingState);
        super.copyFrom(ctx);
    }
    public subqueryExpression(): SubqueryExpressionContext {
        return this.getRuleContext(0, SubqueryExpressionContext)!;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterSubqueryExpressionDefault) {
             listener.enterSubqueryExpressionDefault(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitSubqueryExpressionDefault) {
             listener.exitSubqueryExpressionDefault(this);
        }
    }
}
/**
 * A constant used as an operand. Its class below LiteralContext gives the kind.
 */
export class LiteralExpressionContext extends PrimaryExpressionContext {
    public constructor(ctx: PrimaryExpressionContext) {
        super(ctx.parent, ctx.invokingState);
        super.copyFrom(ctx);
    }
    public literal(): LiteralContext {
        return this.getRuleContext(0, LiteralContext)!;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterLiteralExpression) {
             listener.enterLiteralExpression(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitLiteralExpression) {
             listener.exitLiteralExpression(this);
        }
    }
}
export class NullIfExpressionContext extends PrimaryExpressionContext {
    public constructor(ctx: PrimaryExpressionContext) {
        super(ctx.parent, ctx.invokingState);
        super.copyFrom(ctx);
    }
    public KW_NULLIF(): antlr.TerminalNode {
        return this.getToken(GenericSqlParser.KW_NULLIF, 0)!;
    }
    /**
     * Two values, without labels: index 0 is the first argument and index 1 the second. They are
     * value expressions and not full expressions, so a comparison needs parentheses.
     */
    public valueExpression(): ValueExpressionContext[];
    public valueExpression(i: number): ValueExpressionContext | null;
    public valueExpression(i?: number): ValueExpressionContext[] | ValueExpressionContext | null {
        if (i === undefined) {
            return this.getRuleContexts(ValueExpressionContext);
        }

        return this.getRuleContext(i, ValueExpressionContext);
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterNullIfExpression) {
             listener.enterNullIfExpression(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitNullIfExpression) {
             listener.exitNullIfExpression(this);
        }
    }
}
/**
 * A function call with a possibly qualified name. Aggregates and ordinary functions look the same
 * here.
 */
export class FunctionCallContext extends PrimaryExpressionContext {
    public constructor(ctx: PrimaryExpressionContext) {
        super(ctx.parent, ctx.invokingState);
        super.copyFrom(ctx);
    }
    public qualifiedName(): QualifiedNameContext {
        return this.getRuleContext(0, QualifiedNameContext)!;
    }
    public expression(): ExpressionContext[];
    /**
     * The arguments in source order, an empty array for a call such as now().
     */
    public expression(i: number): ExpressionContext | null;
    public expression(i?: number): ExpressionContext[] | ExpressionContext | null {
        if (i === undefined) {
            return this.getRuleContexts(ExpressionContext);
        }

        return this.getRuleContext(i, ExpressionContext);
    }
    /**
     * ALL or DISTINCT before the first argument, as in count(DISTINCT a); null otherwise.
     */
    public setQuantifier(): SetQuantifierContext | null {
        return this.getRuleContext(0, SetQuantifierContext);
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterFunctionCall) {
             listener.enterFunctionCall(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitFunctionCall) {
             listener.exitFunctionCall(this);
        }
    }
}
/**
 * A conversion of an expression to a data type; the type node is shared with column definitions.
 */
export class CastExpressionContext extends PrimaryExpressionContext {
    public constructor(ctx: PrimaryExpressionContext) {
        super(ctx.parent, ctx.invokingState);
        super.copyFrom(ctx);
    }
    public KW_CAST(): antlr.TerminalNode {
        return this.getToken(GenericSqlParser.KW_CAST, 0)!;
    }
    public expression(): ExpressionContext {
        return this.getRuleContext(0, ExpressionContext)!;
    }
    public KW_AS(): antlr.TerminalNode {
        return this.getToken(GenericSqlParser.KW_AS, 0)!;
    }
    public dataType(): DataTypeContext {
        return this.getRuleContext(0, DataTypeContext)!;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterCastExpression) {
             listener.enterCastExpression(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitCastExpression) {
             listener.exitCastExpression(this);
        }
    }
}
export class CoalesceExpressionContext extends PrimaryExpressionContext {
    public constructor(ctx: PrimaryExpressionContext) {
        super(ctx.parent, ctx.invokingState);
        super.copyFrom(ctx);
    }
    public KW_COALESCE(): antlr.TerminalNode {
        return this.getToken(GenericSqlParser.KW_COALESCE, 0)!;
    }
    /**
     * One or more arguments in source order. The list is a flat one, without separate nodes for
     * the commas.
     */
    public expression(): ExpressionContext[];
    public expression(i: number): ExpressionContext | null;
    public expression(i?: number): ExpressionContext[] | ExpressionContext | null {
        if (i === undefined) {
            return this.getRuleContexts(ExpressionContext);
        }

        return this.getRuleContext(i, ExpressionContext);
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterCoalesceExpression) {
             listener.enterCoalesceExpression(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitCoalesceExpression) {
             listener.exitCoalesceExpression(this);
        }
    }
}
/**
 * A column used in an expression. The qualified name may have several parts, and the last one is
 * the column.
 */
export class ColumnReferenceContext extends PrimaryExpressionContext {
    public constructor(ctx: PrimaryExpressionContext) {
        super(ctx.parent, ctx.invokingState);
        super.copyFrom(ctx);
    }
    public qualifiedName(): QualifiedNameContext {
        return this.getRuleContext(0, QualifiedNameContext)!;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterColumnReference) {
             listener.enterColumnReference(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitColumnReference) {
             listener.exitColumnReference(this);
        }
    }
}


/**
 * One WHEN branch of either CASE form.
 */
export class WhenClauseContext extends antlr.ParserRuleContext {
    /**
     * A truth value in the searched form and a comparison value in the form with an operand. The
     * class of the parent node tells which of the two applies.
     */
    public _condition?: ExpressionContext;
    public _result?: ExpressionContext;
    public constructor(parent: antlr.ParserRuleContext | null, invokingState: number) {
        super(parent, invokingState);
    }
    public KW_WHEN(): antlr.TerminalNode {
        return this.getToken(GenericSqlParser.KW_WHEN, 0)!;
    }
    public KW_THEN(): antlr.TerminalNode {
        return this.getToken(GenericSqlParser.KW_THEN, 0)!;
    }
    public expression(): ExpressionContext[];
    /**
     * Index 0 is the part after WHEN and index 1 the part after THEN, the same nodes as the
     * labels.
     */
    public expression(i: number): ExpressionContext | null;
    public expression(i?: number): ExpressionContext[] | ExpressionContext | null {
        if (i === undefined) {
            return this.getRuleContexts(ExpressionContext);
        }

        return this.getRuleContext(i, ExpressionContext);
    }
    public override get ruleIndex(): number {
        return GenericSqlParser.RULE_whenClause;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterWhenClause) {
             listener.enterWhenClause(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitWhenClause) {
             listener.exitWhenClause(this);
        }
    }
}


/**
 * A scalar subquery with its parentheses, which are part of this node but not of the nested query.
 */
export class SubqueryExpressionContext extends antlr.ParserRuleContext {
    public constructor(parent: antlr.ParserRuleContext | null, invokingState: number) {
        super(parent, invokingState);
    }
    public queryStatement(): QueryStatementContext {
        return this.getRuleContext(0, QueryStatementContext)!;
    }
    public override get ruleIndex(): number {
        return GenericSqlParser.RULE_subqueryExpression;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterSubqueryExpression) {
             listener.enterSubqueryExpression(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitSubqueryExpression) {
             listener.exitSubqueryExpression(this);
        }
    }
}


/**
 * A data type. One of the type keywords is not null; the numbers, if any, are available through
 * the labels.
 */
export class DataTypeContext extends antlr.ParserRuleContext {
    /**
     * Precision and scale are set by DECIMAL and NUMERIC alone. They are tokens, so their text
     * still has to be converted.
     */
    public _precision?: Token | null;
    public _scale?: Token | null;
    /**
     * Set by VARCHAR only, whereas _length is set by CHAR only. Both are unset when no length was
     * written.
     */
    public _maxLength?: Token | null;
    public _length?: Token | null;
    public constructor(parent: antlr.ParserRuleContext | null, invokingState: number) {
        super(parent, invokingState);
    }
    public KW_BOOLEAN(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_BOOLEAN, 0);
    }
    public KW_TINYINT(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_TINYINT, 0);
    }
    public KW_SMALLINT(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_SMALLINT, 0);
    }
    public KW_INT(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_INT, 0);
    }
    public KW_INTEGER(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_INTEGER, 0);
    }
    public KW_BIGINT(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_BIGINT, 0);
    }
    public KW_FLOAT(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_FLOAT, 0);
    }
    public KW_DOUBLE(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_DOUBLE, 0);
    }
    public KW_DECIMAL(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_DECIMAL, 0);
    }
    public INTEGER_VALUE(): antlr.TerminalNode[];
    public INTEGER_VALUE(i: number): antlr.TerminalNode | null;
    /**
     * The numbers in parentheses in source order. For DECIMAL(10, 2) index 0 is 10 and index 1 is
     * 2; for VARCHAR(20) there is just index 0.
     */
    public INTEGER_VALUE(i?: number): antlr.TerminalNode | null | antlr.TerminalNode[] {
    	if (i === undefined) {
    		return this.getTokens(GenericSqlParser.INTEGER_VALUE);
    	} else {
    		return this.getToken(GenericSqlParser.INTEGER_VALUE, i);
    	}
    }
    public KW_NUMERIC(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_NUMERIC, 0);
    }
    public KW_VARCHAR(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_VARCHAR, 0);
    }
    public KW_CHAR(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_CHAR, 0);
    }
    public KW_TEXT(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_TEXT, 0);
    }
    public KW_DATE(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_DATE, 0);
    }
    public KW_TIME(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_TIME, 0);
    }
    public KW_TIMESTAMP(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_TIMESTAMP, 0);
    }
    public KW_BINARY(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_BINARY, 0);
    }
    public KW_VARBINARY(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_VARBINARY, 0);
    }
    public override get ruleIndex(): number {
        return GenericSqlParser.RULE_dataType;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterDataType) {
             listener.enterDataType(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitDataType) {
             listener.exitDataType(this);
        }
    }
}


/**
 * The property list of a CREATE TABLE, in source order and without a check for duplicate keys.
 */
export class PropertiesContext extends antlr.ParserRuleContext {
    public constructor(parent: antlr.ParserRuleContext | null, invokingState: number) {
        super(parent, invokingState);
    }
    public property(): PropertyContext[];
    public property(i: number): PropertyContext | null;
    public property(i?: number): PropertyContext[] | PropertyContext | null {
        if (i === undefined) {
            return this.getRuleContexts(PropertyContext);
        }

        return this.getRuleContext(i, PropertyContext);
    }
    public override get ruleIndex(): number {
        return GenericSqlParser.RULE_properties;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterProperties) {
             listener.enterProperties(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitProperties) {
             listener.exitProperties(this);
        }
    }
}


/**
 * One property. The key is an identifier, which may be quoted, and the value a literal node whose
 * class gives its kind.
 */
export class PropertyContext extends antlr.ParserRuleContext {
    public constructor(parent: antlr.ParserRuleContext | null, invokingState: number) {
        super(parent, invokingState);
    }
    public identifier(): IdentifierContext {
        return this.getRuleContext(0, IdentifierContext)!;
    }
    public EQ(): antlr.TerminalNode {
        return this.getToken(GenericSqlParser.EQ, 0)!;
    }
    public literal(): LiteralContext {
        return this.getRuleContext(0, LiteralContext)!;
    }
    public override get ruleIndex(): number {
        return GenericSqlParser.RULE_property;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterProperty) {
             listener.enterProperty(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitProperty) {
             listener.exitProperty(this);
        }
    }
}


/**
 * Base of the seven literal classes. The eight alternatives of the rule need one class fewer,
 * because TRUE and FALSE share one.
 */
export class LiteralContext extends antlr.ParserRuleContext {
    public constructor(parent: antlr.ParserRuleContext | null, invokingState: number) {
        super(parent, invokingState);
    }
    public override get ruleIndex(): number {
        return GenericSqlParser.RULE_literal;
    }
    public override copyFrom(ctx: LiteralContext): void {
        super.copyFrom(ctx);
    }
}
/**
 * A binary constant, with its text as written in the source.
 */
export class BinaryLiteralContext extends LiteralContext {
    public constructor(ctx: LiteralContext) {
        super(ctx.parent, ctx.invokingState);
        super.copyFrom(ctx);
    }
    public BINARY_LITERAL(): antlr.TerminalNode {
        return this.getToken(GenericSqlParser.BINARY_LITERAL, 0)!;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterBinaryLiteral) {
             listener.enterBinaryLiteral(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitBinaryLiteral) {
             listener.exitBinaryLiteral(this);
        }
    }
}
/**
 * A string constant. The token text is the raw source form, so quotes and escapes have to be
 * removed before the value is used.
 */
export class StringLiteralContext extends LiteralContext {
    public constructor(ctx: LiteralContext) {
        super(ctx.parent, ctx.invokingState);
        super.copyFrom(ctx);
    }
    public STRING(): antlr.TerminalNode {
        return this.getToken(GenericSqlParser.STRING, 0)!;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterStringLiteral) {
             listener.enterStringLiteral(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitStringLiteral) {
             listener.exitStringLiteral(this);
        }
    }
}
/**
 * TRUE or FALSE; testing KW_TRUE for null is enough to get the value of a node without errors.
 */
export class BooleanLiteralContext extends LiteralContext {
    public constructor(ctx: LiteralContext) {
        super(ctx.parent, ctx.invokingState);
        super.copyFrom(ctx);
    }
    public KW_TRUE(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_TRUE, 0);
    }
    public KW_FALSE(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_FALSE, 0);
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterBooleanLiteral) {
             listener.enterBooleanLiteral(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitBooleanLiteral) {
             listener.exitBooleanLiteral(this);
        }
    }
}
/**
 * A number that the token source classed as decimal. Keeping it apart from DoubleLiteralContext
 * lets a consumer choose an exact representation for one and a floating one for the other.
 */
export class DecimalLiteralContext extends LiteralContext {
    public constructor(ctx: LiteralContext) {
        super(ctx.parent, ctx.invokingState);
        super.copyFrom(ctx);
    }
    public DECIMAL_VALUE(): antlr.TerminalNode {
        return this.getToken(GenericSqlParser.DECIMAL_VALUE, 0)!;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterDecimalLiteral) {
             listener.enterDecimalLiteral(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitDecimalLiteral) {
             listener.exitDecimalLiteral(this);
        }
    }
}
/**
 * A number that the token source classed as double.
 */
export class DoubleLiteralContext extends LiteralContext {
    public constructor(ctx: LiteralContext) {
        super(ctx.parent, ctx.invokingState);
        super.copyFrom(ctx);
    }
    public DOUBLE_VALUE(): antlr.TerminalNode {
        return this.getToken(GenericSqlParser.DOUBLE_VALUE, 0)!;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterDoubleLiteral) {
             listener.enterDoubleLiteral(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitDoubleLiteral) {
             listener.exitDoubleLiteral(this);
        }
    }
}
/**
 * The NULL constant as a value. IS NULL does not produce this node, since its NULL is matched as a
 * keyword of the predicate.
 */
export class NullLiteralContext extends LiteralContext {
    public constructor(ctx: LiteralContext) {
        super(ctx.parent, ctx.invokingState);
        super.copyFrom(ctx);
    }
    public KW_NULL(): antlr.TerminalNode {
        return this.getToken(GenericSqlParser.KW_NULL, 0)!;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterNullLiteral) {
             listener.enterNullLiteral(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitNullLiteral) {
             listener.exitNullLiteral(this);
        }
    }
}
/**
 * A whole number without sign. Its text can exceed what a JavaScript number holds exactly, so
 * converting large values needs care.
 */
export class IntegerLiteralContext extends LiteralContext {
    public constructor(ctx: LiteralContext) {
        super(ctx.parent, ctx.invokingState);
        super.copyFrom(ctx);
    }
    public INTEGER_VALUE(): antlr.TerminalNode {
        return this.getToken(GenericSqlParser.INTEGER_VALUE, 0)!;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterIntegerLiteral) {
             listener.enterIntegerLiteral(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitIntegerLiteral) {
             listener.exitIntegerLiteral(this);
        }
    }
}


/**
 * One part of a name. Four accessors stand for the token spellings, and nonReserved() covers
 * keywords used as names. The full text of the node works for all five, apart from quotes that may
 * have to be stripped.
 */
export class IdentifierContext extends antlr.ParserRuleContext {
    public constructor(parent: antlr.ParserRuleContext | null, invokingState: number) {
        super(parent, invokingState);
    }
    public IDENTIFIER(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.IDENTIFIER, 0);
    }
    public DIGIT_IDENTIFIER(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.DIGIT_IDENTIFIER, 0);
    }
    public QUOTED_IDENTIFIER(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.QUOTED_IDENTIFIER, 0);
    }
    public BACKQUOTED_IDENTIFIER(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.BACKQUOTED_IDENTIFIER, 0);
    }
    public nonReserved(): NonReservedContext | null {
        return this.getRuleContext(0, NonReservedContext);
    }
    public override get ruleIndex(): number {
        return GenericSqlParser.RULE_identifier;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterIdentifier) {
             listener.enterIdentifier(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitIdentifier) {
             listener.exitIdentifier(this);
        }
    }
}


/**
 * A dotted name. The number of parts is open, so consumers should count from the end: the last
 * part is the object itself and the ones before it are qualifiers.
 */
export class QualifiedNameContext extends antlr.ParserRuleContext {
    public constructor(parent: antlr.ParserRuleContext | null, invokingState: number) {
        super(parent, invokingState);
    }
    public identifier(): IdentifierContext[];
    public identifier(i: number): IdentifierContext | null;
    public identifier(i?: number): IdentifierContext[] | IdentifierContext | null {
        if (i === undefined) {
            return this.getRuleContexts(IdentifierContext);
        }

        return this.getRuleContext(i, IdentifierContext);
    }
    public override get ruleIndex(): number {
        return GenericSqlParser.RULE_qualifiedName;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterQualifiedName) {
             listener.enterQualifiedName(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitQualifiedName) {
             listener.exitQualifiedName(this);
        }
    }
}


/**
 * An unqualified column name in a definition, column list, constraint or assignment target.
 */
export class ColumnRefContext extends antlr.ParserRuleContext {
    public constructor(parent: antlr.ParserRuleContext | null, invokingState: number) {
        super(parent, invokingState);
    }
    public identifier(): IdentifierContext {
        return this.getRuleContext(0, IdentifierContext)!;
    }
    public override get ruleIndex(): number {
        return GenericSqlParser.RULE_columnRef;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterColumnRef) {
             listener.enterColumnRef(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitColumnRef) {
             listener.exitColumnRef(this);
        }
    }
}


/**
 * A reference to an existing table. Collecting these nodes gives the tables a script uses,
 * including names that turn out to be defined in a WITH clause.
 */
export class TableNameContext extends antlr.ParserRuleContext {
    public constructor(parent: antlr.ParserRuleContext | null, invokingState: number) {
        super(parent, invokingState);
    }
    public qualifiedName(): QualifiedNameContext {
        return this.getRuleContext(0, QualifiedNameContext)!;
    }
    public override get ruleIndex(): number {
        return GenericSqlParser.RULE_tableName;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterTableName) {
             listener.enterTableName(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitTableName) {
             listener.exitTableName(this);
        }
    }
}


/**
 * The name of a table that comes into being, by CREATE TABLE or by renaming. Keeping it apart from
 * TableNameContext lets a collector separate definitions from uses without looking at the parents.
 */
export class TableNameCreateContext extends antlr.ParserRuleContext {
    public constructor(parent: antlr.ParserRuleContext | null, invokingState: number) {
        super(parent, invokingState);
    }
    public qualifiedName(): QualifiedNameContext {
        return this.getRuleContext(0, QualifiedNameContext)!;
    }
    public override get ruleIndex(): number {
        return GenericSqlParser.RULE_tableNameCreate;
    }
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterTableNameCreate) {
             listener.enterTableNameCreate(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitTableNameCreate) {
             listener.exitTableNameCreate(this);
        }
    }
}


/**
 * A keyword used as a name. Exactly one of its 43 accessors is not null on a valid node, so
 * reading the node's text is simpler than testing them all. The accessors, the masks in the
 * nonReserved method and the case lists in identifier and relationPrimary describe the same set of
 * words.
 */
export class NonReservedContext extends antlr.ParserRuleContext {
    public constructor(parent: antlr.ParserRuleContext | null, invokingState: number) {
        super(parent, invokingState);
    }
    public KW_ADD(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_ADD, 0);
    }
    public KW_ALL(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_ALL, 0);
    }
    public KW_ASC(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_ASC, 0);
    }
    public KW_BIGINT(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_BIGINT, 0);
    }
    public KW_BINARY(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_BINARY, 0);
    }
    public KW_BOOLEAN(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_BOOLEAN, 0);
    }
    public KW_BY(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_BY, 0);
    }
    public KW_CHAR(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_CHAR, 0);
    }
    public KW_COALESCE(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_COALESCE, 0);
    }
    public KW_COLUMN(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_COLUMN, 0);
    }
    public KW_CROSS(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_CROSS, 0);
    }
    public KW_DATE(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_DATE, 0);
    }
    public KW_DECIMAL(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_DECIMAL, 0);
    }
    public KW_DEFAULT(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_DEFAULT, 0);
    }
    public KW_DESC(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_DESC, 0);
    }
    public KW_DOUBLE(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_DOUBLE, 0);
    }
    public KW_FALSE(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_FALSE, 0);
    }
    public KW_FIRST(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_FIRST, 0);
    }
    public KW_FLOAT(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_FLOAT, 0);
    }
    public KW_FULL(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_FULL, 0);
    }
    public KW_IF(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_IF, 0);
    }
    public KW_INT(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_INT, 0);
    }
    public KW_INTEGER(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_INTEGER, 0);
    }
    public KW_KEY(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_KEY, 0);
    }
    public KW_LAST(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_LAST, 0);
    }
    public KW_LEFT(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_LEFT, 0);
    }
    public KW_LIMIT(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_LIMIT, 0);
    }
    public KW_NULLIF(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_NULLIF, 0);
    }
    public KW_NULLS(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_NULLS, 0);
    }
    public KW_NUMERIC(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_NUMERIC, 0);
    }
    public KW_OFFSET(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_OFFSET, 0);
    }
    public KW_OUTER(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_OUTER, 0);
    }
    public KW_RIGHT(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_RIGHT, 0);
    }
    public KW_SMALLINT(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_SMALLINT, 0);
    }
    public KW_TEXT(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_TEXT, 0);
    }
    public KW_TIME(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_TIME, 0);
    }
    public KW_TIMESTAMP(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_TIMESTAMP, 0);
    }
    public KW_TINYINT(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_TINYINT, 0);
    }
    public KW_TO(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_TO, 0);
    }
    public KW_TRUE(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_TRUE, 0);
    }
    public KW_UNIQUE(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_UNIQUE, 0);
    }
    public KW_VARCHAR(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_VARCHAR, 0);
    }
    public KW_VARBINARY(): antlr.TerminalNode | null {
        return this.getToken(GenericSqlParser.KW_VARBINARY, 0);
    }
    public override get ruleIndex(): number {
        return GenericSqlParser.RULE_nonReserved;
    }
    /**
     * Fires for a keyword in the role of a name and not for the same word in its keyword role,
     * which highlighters can use to colour the two differently.
     */
    public override enterRule(listener: GenericSqlListener): void {
        if(listener.enterNonReserved) {
             listener.enterNonReserved(this);
        }
    }
    public override exitRule(listener: GenericSqlListener): void {
        if(listener.exitNonReserved) {
             listener.exitNonReserved(this);
        }
    }
}
